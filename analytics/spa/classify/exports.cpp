// The plug-in's tables and its C functions. An instance is the handle that the factory has set up.
#include "analytics/common/status_word.h"
#include "analytics/spa/classify/classification.h"
#include "analytics/spa/events.h"
#include "analytics/spa/stream.h"

using namespace analytics::spa;
using ClassifyFactory = Factory<classify::Classification>;

extern "C" {

constexpr spa_soundsense_topic root_topic = makers_topic("AudioClassification", "Audio Classification");
extern constexpr Topics<12> classification_topics{
    root_topic, makers_topic("GlassBreak", "Glass Break"),   root_topic, makers_topic("Shout", "Shout"),
    root_topic, makers_topic("Screaming", "Screaming"),      root_topic, makers_topic("Speech", "Speech"),
    root_topic, makers_topic("CoughingFit", "Coughing Fit"), root_topic, makers_topic("SceneData", "Scene Data"),
};
extern constexpr auto classification_topic_ptrs = addresses_of(classification_topics);
extern constexpr Events<6> classification_events{
    event("GlassBreak", "Glass break", Carries::condition, &classification_topic_ptrs[0]),
    event("Shout", "Shout", Carries::condition, &classification_topic_ptrs[2]),
    event("Screaming", "Screaming", Carries::condition, &classification_topic_ptrs[4]),
    event("Speech", "Speech", Carries::condition, &classification_topic_ptrs[6]),
    event("CoughingFit", "Coughing Fit", Carries::condition, &classification_topic_ptrs[8]),
    event("SceneData", "Scene Data", Carries::measurements, &classification_topic_ptrs[10]),
};
extern constexpr auto classification_event_ptrs = addresses_of(classification_events);

extern constexpr auto info_items = factory_items("Classification");
extern constexpr spa_dict info{0, info_items.size(), info_items.data()};
extern constexpr spa_handle_factory spa_factory = ClassifyFactory::record("soundsense.classification", info);

int spa_handle_factory_enum(const spa_handle_factory** factory, uint32_t* index) {
  return ClassifyFactory::enumerate(spa_factory, factory, index);
}

uint32_t atomic_bitset_spin(uint32_t* word, uint32_t set, uint32_t clear) {
  return analytics::atomic_bitset_spin(*word, set, clear);
}

bool audio_info_is_equal(const spa_soundsense_audio_info* a, const spa_soundsense_audio_info* b) {
  return analytics::spa::audio_info_is_equal(*a, *b);
}

// These pass no gate: their caller keeps `process` away.
int audio_buffer_setup(void* instance) { return ClassifyFactory::plugin_of(instance).audio_buffer_setup(); }
int start_dl_thread(void* instance) { return ClassifyFactory::plugin_of(instance).start_dl_thread(); }
void stop_dl_thread(void* instance) { ClassifyFactory::plugin_of(instance).stop_dl_thread(); }
void cls_teardown_earnet_state(void* instance) { ClassifyFactory::plugin_of(instance).cls_teardown_earnet_state(); }
}

constinit const Description classify::Classification::description{
    SPA_TYPE_INTERFACE_SoundSense_BASE "CLASSIFICATION", "Classification", "Classification",
    "classification-schema.json", classification_event_ptrs};
