/** The server does not know any more what the form was filled with, and others may have changed its lists. */
export const outdatedKey = "errorListOutdated";
export const outdatedSentence =
    "Nothing was saved: a list in here may have changed since you opened it. Here it is anew, so please make your change again.";
