import type { TextKey } from "#shared/i18n/index";

/**
 * The text of a system line. A template that is a localisation key ("system.…") is translated when a translator is given;
 * any other has its first "{sender}" and "{target}" filled in.
 */
export function fillSystemTemplate(
  template: string,
  senderAddress: string,
  targetAddress: string | undefined,
  resolveName: (address: string) => string,
  translate?: (key: TextKey, parameters: Record<string, string>) => string,
  extra?: Record<string, string>,
): string {
  const sender = resolveName(senderAddress);
  const target = targetAddress ? { target: resolveName(targetAddress) } : undefined;
  if (translate && template.startsWith("system."))
    return translate(template as TextKey, { sender, ...extra, ...target });
  // functions, since "$&" in a name would mean something to replace()
  const text = template.replace("{sender}", () => sender);
  return target ? text.replace("{target}", () => target.target) : text;
}
