/** The pages of the settings. The menu and the panel show all pages of this list. */
import { Bell, HardDrive, Info, Monitor, Palette, Phone, Shield, User } from "@lucide/vue";
import { defineAsyncComponent, type Component, type FunctionalComponent } from "vue";
import type { TextKey } from "#shared/i18n/index";
import { lazyComponent } from "#shared/lib/loading/lazyComponent";
import { isDesktopShell, isTorCapable } from "#shared/native/platform";
import ScreenLoading from "#shared/ui/ScreenLoading.vue";

export interface SettingsPage {
  /** The label in the menu. */
  label: TextKey;
  /** The title of the page, if it differs from the label. */
  title?: TextKey;
  icon: FunctionalComponent;
  component: Component;
  /** Whether the current platform has this page. */
  isOffered?: boolean;
  /** A component with the current state, at the end of the menu entry. */
  state?: Component;
}

export const settingsPages: Record<string, SettingsPage> = {
  profile: {
    label: "settings.myProfile",
    title: "settings.editProfile",
    icon: User,
    component: lazyComponent(() => import("#features/profile/UserEditForm.vue"), ScreenLoading),
  },
  appearance: {
    label: "settings.appearance",
    icon: Palette,
    component: lazyComponent(() => import("./appearance/AppearanceSettings.vue"), ScreenLoading),
  },
  callMethods: {
    label: "settings.callProviders.title",
    icon: Phone,
    component: lazyComponent(() => import("./callMethods/CallProvidersSection.vue"), ScreenLoading),
  },
  notifications: {
    label: "settings.notifications",
    icon: Bell,
    component: lazyComponent(() => import("./notifications/NotificationSettings.vue"), ScreenLoading),
  },
  storage: {
    label: "settings.storage",
    icon: HardDrive,
    component: lazyComponent(() => import("./storage/StorageSettings.vue"), ScreenLoading),
  },
  networking: {
    label: "tor.networking",
    icon: Shield,
    component: defineAsyncComponent(() => import("./tor/TorSettings.vue")),
    state: defineAsyncComponent(() => import("./tor/TorMenuState.vue")),
    isOffered: isTorCapable,
  },
  desktop: {
    label: "desktopSettings.title",
    icon: Monitor,
    component: defineAsyncComponent(() => import("./desktop/DesktopSettings.vue")),
    isOffered: isDesktopShell,
  },
  about: {
    label: "settings.about",
    icon: Info,
    component: lazyComponent(() => import("./AboutPage.vue"), ScreenLoading),
  },
};
