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
  const isTarget = translate && targetAddress === ownAddress;
  const target = targetAddress
    ? { target: isTarget ? translate("system.you", {}) : resolveName(targetAddress) }
    : undefined;
  if (translate && template.startsWith("system.")) {
    const parameters = { sender, ...extra, ...target };
    const ownKey = template.replace("system.", "system.own.") as TextKey;
    const own = senderAddress === ownAddress ? translate(ownKey, parameters) : ownKey;
    return own === ownKey ? translate(template as TextKey, parameters) : own;
  }
  // functions, since `replace` would interpret "$&" in a name
  const text = template.replace("{sender}", () => sender);
  return target ? text.replace("{target}", () => target.target) : text;
}
