// Until relocatable modules are bound and the disc is read: no module, no disc.
#include <stdexcept>

#include "disc/disc_picker.h"
#include "disc/dvd_services.h"
#include "disc/file_system_table.h"
#include "disc/riivolution.h"
#include "rso_modules.h"

bool KELVANE_RSO_TryInvoke(u32, CpuContext*) { return false; }

// No disc: the game sees an empty table.
void KelvanePublishDvdFst() {}

bool DVD_HLE_SubmitKelvanePartitionRead(u32, u32, u32, u64, u64) { return false; }
bool DVD_HLE_ReadKelvanePartition(u32, u32, u64) { throw std::runtime_error("There is no disc"); }
u32 DVD_HLE_KelvaneCompletedReadCount() { return 0; }
bool DVD_HLE_TakeCompletedKelvaneRead(u32&, bool&, u64&) { return false; }
u64 KelvaneDvdBytesReadTotal() { return 0; }
u32 KelvaneIntroVideoState() { return 0; }
std::filesystem::path KelvaneDiscPicker::Prompt(std::string_view) { return {}; }
void RiivoInitialize() {}
const std::optional<RuntimeRiivolution::SaveRedirect>& RuntimeRiivolution::GetSaveRedirect() {
  static const std::optional<SaveRedirect> none;
  return none;
}
