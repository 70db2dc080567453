#include "webmail/front_end_files.h"

#include "core/files/paths.h"
#include "core/text/json.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "platform/public_files.h"
namespace ovx {
namespace {

constexpr std::string_view webConfig = R"xml(<?xml version="1.0"?>
<configuration>
  <system.webServer>
    <caching enabled="true" enableKernelCache="true">
      <profiles>
        <add extension=".png" policy="CacheUntilChange" kernelCachePolicy="CacheUntilChange"/>
        <add extension=".gif" policy="CacheUntilChange" kernelCachePolicy="CacheUntilChange"/>
        <add extension=".jpg" policy="CacheUntilChange" kernelCachePolicy="CacheUntilChange"/>
      </profiles>
    </caching>
    <rewrite>
      <rules>
        <rule name="spa" stopProcessing="true">
          <match url=".*"/>
          <conditions logicalGrouping="MatchAll">
            <add input="{REQUEST_FILENAME}" matchType="IsFile" negate="true"/>
            <add input="{REQUEST_FILENAME}" matchType="IsDirectory" negate="true"/>
            <add input="{REQUEST_URI}" pattern="^/(api)" negate="true"/>
          </conditions>
          <action url="/" type="Rewrite"/>
        </rule>
      </rules>
    </rewrite>
  </system.webServer>
</configuration>
)xml";

// The other web server runs as another user.
void publish(const std::string& file, std::string_view text) {
    if (platform::replaceFile(file, text)) (void)platform::letEverybodyRead(file);
}

int firstPort(const ExtensionList& ports) { return ports.empty() ? 0 : textToInt(ports.getItem(0)); }

void writeConfigJson(const std::string& folder, const WebMailSettings& settings) {
    const std::string file = platform::findAnyCase(folder + "assets\\config.json");
    const auto before = platform::readFile(file);
    if (!before && !before.isAbsent()) return;  // what the administrator has put there would be lost

    const JsonValue old = parseJson(before.value_or("")).value_or(JsonValue());
    JsonValue config;
    config["apiHost"] = old.get("apiHost").asText();
    config["domains"] = old.get("domains").asText();
    config["apiPort"] = firstPort(settings.ports);
    config["apiPortSSL"] = firstPort(settings.sslPorts);
    config["defaultLanguage"] = settings.defaultLanguage.empty() ? "en" : settings.defaultLanguage;
    const std::string text = writeStyledJson(config) + "\r\n";
    if (before != text) publish(file, text);
}

void writeWebConfig(const std::string& folder) {
    const std::string file = platform::findAnyCase(folder + "Web.config");
    if (!platform::fileIsAbsent(file)) return;
    std::string text(webConfig);
    replaceAll(text, "\n", "\r\n");
    publish(file, text);
}

}  // namespace

void writeFrontEndFiles(const WebMailSettings& settings) {
    const auto writeInto = [&](const std::string& folder) {
        if (folder.empty()) return;
        writeConfigJson(normalizeFolderPath(folder), settings);
        writeWebConfig(normalizeFolderPath(folder));
    };
    writeInto(settings.defaultTemplateDir);
    for (const WebMailDomainTemplate& entry : settings.domainTemplates) writeInto(entry.dir);
}

}  // namespace ovx
