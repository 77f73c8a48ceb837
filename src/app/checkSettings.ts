/** Checks that the page has the settings of its network: an account must not sign in at another home server. */
import { isSetting } from "#shared/config/settings";
import { translate } from "#shared/i18n/index";
import { hostFromUrl } from "#entities/chat/identifiers";
import { useStoredValue } from "#shared/lib/storage/storedValue";

/**
 * The error in the settings, in the user's language, if any. Also remembers the home server: once it was set, settings
 * without it are an error.
 */
export function findSettingsError(): string | undefined {
  const given = globalThis.settings;
  if (!given) return translate("boot.settingsMissing");
  const unknown = Object.keys(given).find((name) => !isSetting(name));
  if (unknown) return translate("boot.settingUnknown", { name: unknown });
  const { value: former, setLSValue: remember } = useStoredValue<string>("home_server");
  if (!given.matrixHost) return former && translate("boot.serverForgotten", { host: hostFromUrl(former) });
  if (given.matrixHost !== former) remember(given.matrixHost);
}
