# add_earnet(name model [options of add_shared_library]): a libearnet.so with that file as its inference model.
find_library_package(PROTOBUF_C libprotobuf-c libprotobuf-c-dev)
find_tool_package(PROTOC protoc protobuf-compiler)
find_tool_package(PROTOC_GEN_C protoc-gen-c protobuf-c-compiler)

function(add_earnet name model)
  set(here ${CMAKE_CURRENT_FUNCTION_LIST_DIR})
  set(generated ${CMAKE_CURRENT_BINARY_DIR}/audio_model_metadata.pb-c)
  add_custom_command(OUTPUT ${generated}.c ${generated}.h DEPENDS ${here}/audio_model_metadata.proto
    COMMAND ${PROTOC} --plugin=${PROTOC_GEN_C} --c_out=. -I${here} audio_model_metadata.proto)
  set_source_files_properties(${generated}.c PROPERTIES COMPILE_OPTIONS -UNDEBUG)  # its checks are assertions

  set(built_in ${CMAKE_CURRENT_BINARY_DIR}/inference_model.c)
  configure_file(${here}/inference_model.c.in ${built_in} @ONLY)
  set_source_files_properties(${built_in} PROPERTIES OBJECT_DEPENDS "${model}")

  set(exports audio_model_metadata__data_format__descriptor inference_model_bin inference_model_bin_len
    earnet_detector_create_settings earnet_detector_delete_settings earnet_metadata_read earnet_metadata_create_settings
    earnet_metadata_get_output_count earnet_metadata_delete earnet_detector_create earnet_detector_run
    earnet_detector_get_all_detections earnet_detector_delete earnet_compare_detections normalize_maxnorm
    read_detections read_detections_scale_to_float tensor_io_create tensor_io_map_memory tensor_io_delete)
  foreach(message input_settings quantization_parameters score_threshold model_calibration object_class tensor
      spectrogram_model classification_model metadata)
    foreach(function init get_packed_size pack pack_to_buffer unpack free_unpacked descriptor)
      list(APPEND exports audio_model_metadata__${message}__${function})
    endforeach()
  endforeach()

  file(GLOB sources CONFIGURE_DEPENDS ${here}/*.cpp)
  add_shared_library(${name} FILE libearnet.so ${ARGN} EXPORTS ${exports} LINKS base tivan PkgConfig::PROTOBUF_C
    SOURCES ${sources} ${generated}.c ${generated}.h ${built_in})
  target_include_directories(${name}_code SYSTEM PUBLIC ${CMAKE_CURRENT_BINARY_DIR})
endfunction()
