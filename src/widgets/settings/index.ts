/** The parts of the settings that other pages show, too. */
export { default as AppearanceSettings } from "./appearance/AppearanceSettings.vue";
export { default as MainLayout } from "./MainLayout.vue";
