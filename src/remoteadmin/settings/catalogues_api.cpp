// What an administrator chooses from: ready-made black lists, rules and scanners, countries and languages.
#include "core/catalogue/countries.h"
#include "core/catalogue/languages.h"
#include "records/filtering/filter_templates.h"
#include "records/smtp/spam_rbl.h"
#include "remoteadmin/settings/settings_api.h"
#include "remoteadmin/settings/settings_tables.h"
namespace ovx {
namespace {

template <class Row>
JsonValue rowsByIndex(unsigned count, Row&& row) {
    JsonValue rows;
    for (unsigned index = 0; index < count; ++index) rows.append(row(index));
    return rows;
}

JsonValue::Object rblPreset(unsigned index) {
    SPAMRBL list;
    applySpamRBLPreset(index, list);
    return {{"key", index}, {"name", spamRBLPresetName(index)}, {"rbl", fieldsToJson(list, rblFields)}};
}

JsonValue::Object rulePreset(unsigned index) {
    constexpr std::string_view tokens[ruleTemplateCount] = {"spam",
                                                            "attachmentBlocking",
                                                            "addSignatureOutgoing",
                                                            "sendCopyAll",
                                                            "sendCopyIncoming",
                                                            "sendCopyOutgoing",
                                                            "stripAllAttachments",
                                                            "copyAllAttachmentsToDir",
                                                            "fileLog"};
    const auto rule = [&](bool notify) {
        ContentFilterRuleSettings made;
        (void)applyRuleTemplate(index, made, {.notify = notify});  // the page adds what needs an answer
        return fieldsToJson(made, ruleFields);
    };
    return {{"key", index},
            {"token", tokens[index]},
            {"name", ruleTemplateName(index)},
            {"canSendNotificationToSender", ruleTemplateOffersNotification(index)},
            {"requiresRecipient", ruleTemplateNeedsAddress(index)},
            {"requiresMessage", ruleTemplateNeedsMessage(index)},
            {"requiresDirectory", ruleTemplateNeedsDirectory(index)},
            {"rule", rule(false)},
            {"ruleNotify", rule(true)}};
}

JsonValue::Object scannerPreset(unsigned index) {
    AntivirusScannerSettings silent, notifying;
    (void)applyScannerTemplate(index, silent, false);
    (void)applyScannerTemplate(index, notifying, true);
    return {{"key", index},
            {"token", index == 0 ? "default" : "preset"},
            {"name", scannerTemplateName(index)},
            {"canSendNotificationToSender", scannerTemplateOffersNotification(index)},
            {"scanner", fieldsToJson(silent, scannerSetupFields)},
            {"actions", recordsToJson(silent.actions, antivirusActionFields)},
            {"actionsNotify", recordsToJson(notifying.actions, antivirusActionFields)}};
}

JsonValue::Object approvedScanner(unsigned index) {
    AntivirusScannerSettings scanner;
    scanner.applyPreset(index);
    return {{"key", index},
            {"name", getAntivirusPresetName(index)},
            {"url", getAntivirusPresetWebSite(index)},
            {"config", fieldsToJson(scanner, scannerSetupFields)}};
}

JsonValue::Object scanPriority(unsigned index) {
    AntivirusScannerSettings scanner;
    scanner.scanPriority = index;
    return {{"key", fieldsToJson(scanner, scannerProgramFields).get("threadPriority")},
            {"label", getScanPriorityName(index)}};
}

JsonValue::Object country(unsigned index) { return {{"code", getCountryCode(index)}, {"name", getCountryName(index)}}; }
JsonValue::Object language(unsigned index) {
    return {{"code", getLanguageCode(index)}, {"name", getLanguageName(index)}};
}

}  // namespace

BaseVM getSPAMRBLPresets(RAApi&) { return makeResponseOf("presets", rowsByIndex(spamRBLPresetCount, rblPreset)); }

BaseVM getContentFilteringCatalog(RAApi&) {
    return makeResponseOf("presets", rowsByIndex(ruleTemplateCount, rulePreset));
}

BaseVM getAntivirusFilteringCatalog(RAApi&) {
    return makeResponse({{"presets", rowsByIndex(scannerTemplateCount, scannerPreset)},
                         {"approvedScanners", rowsByIndex(antivirusPresetCount, approvedScanner)},
                         {"appPriorities", rowsByIndex(AntivirusScannerSettings::high + 1, scanPriority)}});
}

BaseVM getCountries(RAApi&) { return makeResponseOf("countries", rowsByIndex(countryCount, country)); }
BaseVM getLanguages(RAApi&) { return makeResponseOf("languages", rowsByIndex(languageCount, language)); }

}  // namespace ovx
