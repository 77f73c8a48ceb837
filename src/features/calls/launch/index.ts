/** How a call begins. */
export { default as CallProviderPicker } from "./CallProviderPicker.vue";
export { provideCallLauncher, useCallLauncher } from "./useCallLauncher";
export { useCallProviders } from "./useCallProviders";
