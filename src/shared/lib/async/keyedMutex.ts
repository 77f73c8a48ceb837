/** Runs tasks with the same key one after the other. */
export class KeyedMutex {
  readonly #lastTasks = new Map<string, Promise<unknown>>();

  run<T>(key: string, task: () => Promise<T>): Promise<T> {
    const running = (this.#lastTasks.get(key) ?? Promise.resolve()).then(task);
    const settled = running
      .catch(() => {})
      .finally(() => this.#lastTasks.get(key) === settled && this.#lastTasks.delete(key));
    this.#lastTasks.set(key, settled);
    return running;
  }
}
