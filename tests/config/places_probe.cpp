// Prints what the program finds from where it lies. The test puts copies of it into folders.
#include <iostream>

#include "config/config_places.h"
#include "config/disc_places.h"
#include "config/user_config.h"

int main() {
  const RuntimeUserConfig& config = RuntimeConfigFile::Get();
  std::cout << "data=" << RuntimeConfigFile::ApplicationDataDirectory().string() << "\n"
            << "image=" << RuntimeConfigFile::ResolvedKelvaneIsoPath().string() << "\n"
            << "dvd=" << RuntimeConfigFile::ResolvedDvdRoot().string() << "\n"
            << "msaa=" << config.msaa.Value() << "\n";
}
