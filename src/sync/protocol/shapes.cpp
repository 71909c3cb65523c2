#include "sync/protocol/hub_action.h"
#include "sync/protocol/message.h"

// The large unions are compiled here once, not in every file that reads or writes them.
namespace qv::record {

template const Shape& shape_of<sync::RemoteAction>();
template const Shape& shape_of<sync::ClientRequest>();
template const Shape& shape_of<sync::ClientResponse>();
template const Shape& shape_of<sync::SyncMessage>();
template const Shape& shape_of<sync::HubAction>();

}  // namespace qv::record
