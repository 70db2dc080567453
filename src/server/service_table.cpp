#include "server/service_table.h"
namespace ovx {
namespace {

class MissingService : public Service {
public:
    using Service::Service;
    Status init() override { return {}; }
    void requestStop() override {}
    void deinit() override {}
    bool isInitialised() const override { return false; }
};

}  // namespace

Service& ServiceList::addMissing(std::string_view name, std::string_view displayName) {
    const Service::Identity identity{name, displayName, MessageId::anErrorOccurred, MessageId::anErrorOccurred};
    return adopt(std::make_unique<MissingService>(identity, systems_));
}

}  // namespace ovx
