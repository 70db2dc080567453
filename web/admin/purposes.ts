/** What a service is for, wherever it is offered. */
export const purposes = {
    smtp: "Receive incoming email and securely relay outbound email.",
    pop3: "Simple access to email.",
    imap4: "Advanced synchronised access to email.",
    webmail: "Email and account access via a web browser.",
    ldap: "Easy distribution of address book contacts.",
    outMail: "Route email to external email servers.",
};
