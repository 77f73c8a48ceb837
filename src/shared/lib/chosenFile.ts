/** What was chosen in a file field. The field is emptied, so that the same file may be chosen again. */
export function takeChosenFile({ target }: Event): File | undefined {
  const field = target as HTMLInputElement;
  const file = field.files?.[0];
  field.value = "";
  return file;
}
