type Task = () => void;

/** Collects changes of the page and applies them together in the next animation frame. */
export class RifTicker {
  #tasks: (Task | undefined)[] = [];

  /** Returns an index for `cancel`, which is valid until the task has run. */
  add(task: Task): number {
    if (!this.#tasks.length) requestAnimationFrame(() => this.#run());
    return this.#tasks.push(task) - 1;
  }

  cancel(index: number): void {
    if (index < this.#tasks.length) this.#tasks[index] = undefined;
  }

  /** Runs all tasks, including those that are added meanwhile. */
  #run(): void {
    for (let i = 0; i < this.#tasks.length; i++) {
      try {
        this.#tasks[i]?.();
      } catch (error) {
        console.error(error);
      }
    }
    this.#tasks = [];
  }
}

/** Shared by the whole page. */
export const rifticker = new RifTicker();
