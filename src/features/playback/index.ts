/** Playback of voice messages, and remembered positions of videos. */
export { useAudioPlayer } from "./audioPlayer";
export { lacksPicture, playErrorOf, type PlayError } from "./playError";
export { useRememberedPosition } from "./rememberedPosition";
export { default as VoiceWaveform } from "./VoiceWaveform.vue";
export { measureWaveform } from "./waveform";
export { isVoiceNote, toggleVoiceNote, useVoiceNotes } from "./voiceNotes";
