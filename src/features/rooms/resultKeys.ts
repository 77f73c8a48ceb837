import { isComposing } from "#shared/lib/interaction/composing";

/**
 * Keyboard control for a search field with results: arrow keys move between the field and the results, and Enter in the field
 * opens the first one. Rows with the role "listitem" belong to lists with keyboard control of their own.
 */
export function handleResultKeys(event: KeyboardEvent): void {
  const container = event.currentTarget as HTMLElement;
  const field = container.querySelector<HTMLInputElement>("input[type=search]");
  const rows = [...container.querySelectorAll<HTMLElement>("button.found:enabled:not([role=listitem])")];
  const index = rows.indexOf(event.target as HTMLElement);
  const isInField = !!field && event.target === field;
  if ((index < 0 && !isInField) || !rows.length || isComposing(event)) return;
  if (event.key === "ArrowDown") rows[index + 1]?.focus();
  else if (event.key === "ArrowUp" && !isInField) (rows[index - 1] ?? field)?.focus();
  else if (event.key === "Enter" && isInField && field.value.trim()) rows[0].click();
  else return;
  event.preventDefault();
}
