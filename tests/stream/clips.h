// Clips that make_clip draws, and the streams that h264enc makes of them.
#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "stream/work_folder.h"

// `clip` are the arguments of make_clip, `options` those of h264enc.
inline std::string encode_clip(const std::string& clip, const std::string& options) {
  const WorkFolder folder;
  const std::string command =
      MAKE_CLIP " " + clip + " | timeout 200 " H264ENC " " + options + " - - >stream.264";
  if (std::string messages; !folder.run(command, messages))
    throw std::runtime_error(command + "\n" + messages);
  return folder.read("stream.264");
}

// A command that prints one clip. `scenes` are like "motion 8": each with its number of frames.
inline std::string draw_scenes(const std::vector<std::string>& scenes, const std::string& size) {
  std::string command = "{ ";
  for (const std::string& scene : scenes) {
    const size_t space = scene.find(' ');
    command += MAKE_CLIP " " + scene.substr(0, space) + " " + size + scene.substr(space);
    command += &scene == &scenes.front() ? "; " : " | tail -n +2; ";  // there is one header
  }
  return command + "}";
}
