/** What the nodes and the queue add to the content that somebody has published. */
export interface Published {
  time: Date;
  deleted: boolean;
  edit?: boolean;
  /** The queue's mark: sent, but not confirmed. */
  temp: unknown;
}

/** Of the values that are taken by name, those that the form lacks stay as they are. */
export function readPublished(shown: Published, form: any, others: string[] = []): void {
  for (const name of ["txid", "id", "___temp", "_time", "address", "txidEdit", ...others])
    if (form[name]) Object.assign(shown, { [name]: form[name] });
  if (form.edit || form.txidEdit) shown.edit = true;
  if (form.deleted) shown.deleted = true;
  if (form.time) shown.time = new Date(form.time * 1000);
  shown.temp = form.temp || null;
}
