export { default as SettingsContentPanel } from "./SettingsContentPanel.vue";
export { default as SettingsPanel } from "./SettingsPanel.vue";
