import { useMessagePreview } from "#entities/chat/store/index";

const MAX_LENGTH = 100;

/** Returns a function that shortens a message to one line, without its sender's name. */
export function usePreview() {
  const { formatPreview } = useMessagePreview();
  type Previewed = Parameters<typeof formatPreview>[0];
  return (message: Previewed): string => {
    const text = formatPreview(message, { isGroup: false }) || "…";
    return text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}…` : text;
  };
}
