/** For pages with their own address, such as `/settings/appearance`. */
export { default as AppearanceSettings } from "./appearance/AppearanceSettings.vue";
export { default as MainLayout } from "./MainLayout.vue";
