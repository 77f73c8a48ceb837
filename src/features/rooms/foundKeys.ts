import { isComposing } from "#shared/lib/interaction/composing";

/**
 * For whatever holds a search field and what it has found: arrows lead from the field through the rows, and Enter in the field
 * takes the first. Rows of a list with row keys are not found ones.
 */
export function leadThroughFound(event: KeyboardEvent): void {
  const area = event.currentTarget as HTMLElement;
  const field = area.querySelector<HTMLInputElement>("input[type=search]");
  const rows = [...area.querySelectorAll<HTMLElement>("button.found:enabled:not([role=listitem])")];
  const place = rows.indexOf(event.target as HTMLElement);
  const isInField = !!field && event.target === field;
  if ((place < 0 && !isInField) || !rows.length || isComposing(event)) return;
  if (event.key === "ArrowDown") rows[place + 1]?.focus();
  else if (event.key === "ArrowUp" && !isInField) (rows[place - 1] ?? field)?.focus();
  else if (event.key === "Enter" && isInField && field.value.trim()) rows[0].click();
  else return;
  event.preventDefault();
}
