/** Notification sounds. They are played by a library that the page may have loaded; phones have their own sounds. */
interface SoundLibrary {
  sound: {
    (options: { sounds: { name: string }[]; volume: number; path: string; preload: boolean }): void;
    play?(name: string): void;
  };
}

const page = globalThis as { cordova?: unknown; ion?: SoundLibrary };

export function initSounds(): void {
  if (page.cordova) return;
  const sounds = [{ name: "water_droplet" }, { name: "glass" }];
  page.ion?.sound({ sounds, volume: 0.5, path: "js/vendor/sounds/", preload: true });
}

export const playSound = (name: string): void => page.ion?.sound.play?.(name);
