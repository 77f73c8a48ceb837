type Task = () => void;

/** Runs small changes of the page together, in the browser's next frame. */
export class RifTicker {
  #tasks: (Task | undefined)[] = [];

  /** The index holds until the task has run. */
  add(task: Task): number {
    if (!this.#tasks.length) requestAnimationFrame(() => this.#run());
    return this.#tasks.push(task) - 1;
  }

  cancel(index: number): void {
    if (index < this.#tasks.length) this.#tasks[index] = undefined;
  }

  /** With what is added meanwhile. */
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

/** One for the whole page. */
export const rifticker = new RifTicker();
