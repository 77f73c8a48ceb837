/** What sounds in a conversation, and where it was left. */
export { useAudioPlayer } from "./audioPlayer";
export { useRememberedPosition } from "./rememberedPosition";
export { isVoiceNote, toggleVoiceNote, useVoiceNotes } from "./voiceNotes";
