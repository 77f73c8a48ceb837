/** Restarts ICE when a connection breaks down, and reports the connection as dead if it does not recover. */
import { Timers } from "#shared/lib/async/timers";

const DISCONNECT_RESTART_DELAY_MS = 10_000;
const DEAD_CONNECTION_TIMEOUT_MS = 20_000;

interface WatchedConnection {
  readonly iceConnectionState: RTCIceConnectionState;
  restartIce(): void;
}

export class IceWatchdog {
  private readonly timers = new Timers();

  constructor(
    private readonly connection: WatchedConnection,
    private readonly onDead: () => void,
  ) {}

  onStateChange(state: RTCIceConnectionState): void {
    if (state === "connected" || state === "completed") this.timers.clearAll();
    else if (state === "failed") this.restart();
    else if (state === "disconnected" && !this.timers.isRunning("disconnected"))
      this.timers.start("disconnected", DISCONNECT_RESTART_DELAY_MS, () => {
        if (this.connection.iceConnectionState === "disconnected") this.restart();
      });
  }

  private restart(): void {
    this.connection.restartIce();
    if (this.timers.isRunning("dead")) return;
    this.timers.start("dead", DEAD_CONNECTION_TIMEOUT_MS, () => {
      if (/^(failed|disconnected)$/.test(this.connection.iceConnectionState)) this.onDead();
    });
  }

  end(): void {
    this.timers.end();
  }
}
