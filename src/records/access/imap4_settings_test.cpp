#include "records/access/imap4_settings.h"

#include <gtest/gtest.h>

#include "core/settings/settings_store.h"

using namespace ovx;

namespace {

TEST(IMAP4Settings, KeepTheirOptionsAndNameTheirErrors) {
    IMAP4Settings settings;
    settings.autoExpungeDeletedMails = true;
    EXPECT_NE(settings, IMAP4Settings());
    SettingsFileIni file(true);
    writeFields(file, settings, {});
    EXPECT_EQ(file.getValue("idletimeout"), "1800");
    EXPECT_EQ(file.getValue("sslports"), "993");
    IMAP4Settings read;
    readRecord(file, read);
    EXPECT_EQ(read, settings);

    EXPECT_TRUE(settings.validate());  // it is off
    settings.enabled = true;
    settings.idleTimeout = 4;
    EXPECT_EQ(int(settings.validate().error()), 127);
    settings.idleTimeout = 5;
    EXPECT_TRUE(settings.validate());
    settings.useSSLExplicit = true;
    EXPECT_EQ(int(settings.validate().error()), 145);
}

}  // namespace
