#include "platform/service_registration.h"

#include <gtest/gtest.h>

#include "platform/files.h"
namespace ovx::platform {
namespace {

TEST(ServiceRegistration, FillsTheUnitWithTheServicesOwnValues) {
    const std::string unit =
        "[Unit]\nDescription=?\n[Service]\nExecStartPre=?\nExecReload=?\nUser=mail\nExecStart=?\nExecReload=kill\n"
        "ReadWritePaths=?\n";
    ServiceRegistration service{"NAME", "Mail 100%", "Serves mail.", "\\opt\\my $ mail\\ovxloader", "-service"};
    EXPECT_EQ(fillServiceUnit(unit, service),
              "# Serves mail.\n[Unit]\nDescription=Mail 100%%\n[Service]\n"
              "ExecStartPre=-+chown -R --from=root orvexmail: \"/opt/my $$ mail\"\n"
              "ExecReload=-+chown -R --from=root orvexmail: \"/opt/my $$ mail\"\nUser=mail\n"
              "ExecStart=\"/opt/my $$ mail/ovxloader\" -service\nExecReload=kill\nReadWritePaths=\"/opt/my $ mail\"\n");
    service = {"NAME", "Mail", "Serves mail.", "\"/opt/mail/ovxloader\"", ""};
    EXPECT_TRUE(fillServiceUnit(unit, service)
                    .ends_with("ExecStart=\"/opt/mail/ovxloader\"\nExecReload=kill\nReadWritePaths=\"/opt/mail\"\n"));
}
TEST(ServiceRegistration, KnowsNoServiceWhereNoManagerRuns) {
    if (folderExists("/run/systemd/system")) GTEST_SKIP() << "one runs here";
    EXPECT_NE(installService({"NAME", "Mail", "Serves mail.", "/bin/true", ""}), "");
    EXPECT_FALSE(isServiceInstalled("NAME") || isServiceRunning("NAME") || stopService("NAME") ||
                 deleteService("NAME"));
}

}  // namespace
}  // namespace ovx::platform
