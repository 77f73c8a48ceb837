import type { TextKey } from "#shared/i18n/index";

/**
 * The text of a system line. A template that is a localisation key ("system.…") is translated when a translator is given;
 * any other has its first "{sender}" and "{target}" filled in. What the reader did reads "You …", where there are words for it.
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
  // functions, since "$&" in a name would mean something to replace()
  const text = template.replace("{sender}", () => sender);
  return target ? text.replace("{target}", () => target.target) : text;
}
