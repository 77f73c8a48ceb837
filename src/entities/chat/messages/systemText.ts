import type { TextKey } from "#shared/i18n/index";

/**
 * The text of a system message. A template that is a localisation key ("system.…") is translated if `translate` is given. In
 * other templates, the first "{sender}" and "{target}" are replaced. Actions of the user (`ownAddress`) begin with "You" where
 * such a text exists.
 */
export function fillSystemTemplate(
  template: string,
  senderAddress: string,
  targetAddress: string | undefined,
  resolveName: (address: string) => string,
  translate?: (key: TextKey, parameters: Record<string, string>) => string,
  extra?: Record<string, string>,
  ownAddress?: string,
): string {
  const sender = resolveName(senderAddress);
  const isOwnTarget = translate && targetAddress === ownAddress;
  const target = targetAddress
    ? { target: isOwnTarget ? translate("system.you", {}) : resolveName(targetAddress) }
    : undefined;
  if (translate && template.startsWith("system.")) {
    const parameters = { sender, ...extra, ...target };
    if (senderAddress === ownAddress) {
      const ownKey = template.replace("system.", "system.own.") as TextKey;
      const ownText = translate(ownKey, parameters);
      if (ownText !== ownKey) return ownText; // a missing text is returned as its key
    }
    return translate(template as TextKey, parameters);
  }
  // functions, since `replace` would interpret "$&" in a name
  const text = template.replace("{sender}", () => sender);
  return target ? text.replace("{target}", () => target.target) : text;
}
