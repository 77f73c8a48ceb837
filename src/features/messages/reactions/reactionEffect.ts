/** The animation of emoji over the whole page for a new reaction. */
import { useThemeStore } from "#shared/ui/theme";

const flyFrames = (distance: string) => (turn: string) => [
  { transform: "none", opacity: 1 },
  { opacity: 1, offset: 0.7 },
  { transform: `translateY(${distance}) rotate(${turn}) scale(0.6)`, opacity: 0 },
];

const MOTIONS = {
  up: { position: { bottom: "0" }, frames: flyFrames("-120vh") },
  down: { position: { top: "0" }, frames: flyFrames("120vh") },
  burst: {
    position: { top: "50%", left: "50%", fontSize: "72px", translate: "-50% -50%" },
    frames: () => [
      { transform: "scale(0)", opacity: 1 },
      { transform: "scale(1.5)", opacity: 1 },
      { transform: "scale(0)", opacity: 0 },
    ],
  },
};

const EFFECTS = new Map<string, [count: number, motion: keyof typeof MOTIONS]>([
  ["❤️", [15, "up"]],
  ["🔥", [12, "up"]],
  ["🎉", [25, "down"]],
  ["😂", [12, "down"]],
  ["👍", [1, "burst"]],
]);

const between = (low: number, high: number) => low + Math.random() * (high - low);

function addParticle(layer: HTMLElement, emoji: string, motion: keyof typeof MOTIONS): Promise<unknown> {
  const { position, frames } = MOTIONS[motion];
  const particle = document.createElement("span");
  particle.textContent = emoji;
  const style = { position: "absolute", opacity: "0", left: `${between(10, 90)}%`, fontSize: `${between(20, 36)}px` };
  Object.assign(particle.style, style, position);
  layer.append(particle);
  const timing = { delay: between(0, 400), duration: between(1200, 2000), easing: "ease-out" };
  return particle.animate(frames(`${between(-45, 45)}deg`), timing).finished;
}

export async function playReaction(emoji: string): Promise<void> {
  const { animatedReactions, mayAnimate } = useThemeStore();
  if (!animatedReactions || !mayAnimate) return;
  const layer = document.createElement("div");
  layer.ariaHidden = "true";
  layer.style.cssText =
    "position: fixed; inset: 0; z-index: var(--layer-toast); overflow: hidden; pointer-events: none; font-family: var(--font-emoji)";
  document.body.append(layer);
  const [count, motion] = EFFECTS.get(emoji) ?? [8, "burst"];
  await Promise.all(Array.from({ length: count }, () => addParticle(layer, emoji, motion)));
  layer.remove();
}
