import { useMessagePreview } from "#entities/chat/store/index";

const LENGTH = 100;

/** A message in one line, without its sender's name. */
export function usePreview() {
  const { formatPreview } = useMessagePreview();
  type Previewed = Parameters<typeof formatPreview>[0];
  return (message: Previewed): string => {
    const text = formatPreview(message, { isGroup: false }) || "…";
    return text.length > LENGTH ? `${text.slice(0, LENGTH)}…` : text;
  };
}
