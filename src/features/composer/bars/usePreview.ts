import { useMessagePreview } from "#entities/chat/store/index";
import { truncate } from "#shared/lib/text/format";

const MAX_LENGTH = 100;

/** Returns a function that shortens a message to one line, without its sender's name. */
export function usePreview() {
  const { formatPreview } = useMessagePreview();
  type Previewed = Parameters<typeof formatPreview>[0];
  return (message: Previewed): string => {
    return truncate(formatPreview(message, { isGroup: false }) || "…", MAX_LENGTH);
  };
}
