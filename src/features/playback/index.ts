/** What sounds in a conversation, and where it was left. */
export { useAudioPlayer } from "./audioPlayer";
export { lacksPicture, playErrorOf, type PlayError } from "./playError";
export { useRememberedPosition } from "./rememberedPosition";
export { default as VoiceWaveform } from "./VoiceWaveform.vue";
export { measureWaveform } from "./shownWaveform";
export { isVoiceNote, toggleVoiceNote, useVoiceNotes } from "./voiceNotes";
