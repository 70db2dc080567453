#pragma once
#include "gui/pages/record_node.h"
#include "records/service/service_settings_listening.h"

// What every service with ports has: two pages, and a node that begins with them.
namespace ovx {

enum class SSLOffer { none, implicitOnly, both };  // what the protocol can do

struct PageServiceListening : SettingsPage {
    PageServiceListening(SettingsNode& node, ServiceSettingsListening& settings, SSLOffer ssl);
};
struct PageIPRestrictions : SettingsPage {
    PageIPRestrictions(SettingsNode& node, ServiceSettingsListening& settings);
};

// The page shows no selection for it, and that is what Save hands on.
void dropMissingCertificate(ServiceSettingsListening& settings);

template <class Record>
class ListeningNode : public RecordNode<Record> {
public:
    ListeningNode(DlgSettings& sheet, std::string caption, Icon icon, std::string helpTopic, SSLOffer ssl)
        : RecordNode<Record>(sheet, std::move(caption), icon, std::move(helpTopic)), ssl_(ssl) {}

protected:
    void addPages(Record& settings) override {
        this->template addPage<PageServiceListening>(*this, settings, ssl_);
        this->template addPage<PageIPRestrictions>(*this, settings);
    }
    Status update(Record& settings) override {
        dropMissingCertificate(settings);
        return RecordNode<Record>::update(settings);
    }

private:
    const SSLOffer ssl_;
};

}  // namespace ovx
