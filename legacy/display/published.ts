/** The common fields of posts, comments and collections, which the nodes and the queue add. */
export interface Published {
  time: Date;
  deleted: boolean;
  edit?: boolean;
  /** Set by the queue if the content is sent but not confirmed. */
  temp: unknown;
}

/** Fields that are missing in `form` stay unchanged. */
export function readPublished(display: Published, form: any, moreFields: string[] = []): void {
  for (const name of ["txid", "id", "___temp", "_time", "address", "txidEdit", ...moreFields])
    if (form[name]) Object.assign(display, { [name]: form[name] });
  if (form.edit || form.txidEdit) display.edit = true;
  if (form.deleted) display.deleted = true;
  if (form.time) display.time = new Date(form.time * 1000);
  display.temp = form.temp || null;
}
