/** What the picker offers, in the order in which it shows it. All are old enough for every system's own font. */
export interface EmojiCategory {
  name: "Smileys" | "Gestures" | "Hearts" | "Animals" | "Food" | "Objects" | "Symbols";
  icon: string;
  /** Russian words by which the whole category is found; the English one is its name. */
  words: string;
  emojis: string[];
}

const category = (name: EmojiCategory["name"], icon: string, words: string, emojis: string): EmojiCategory => ({
  name,
  icon,
  words,
  emojis: emojis.split(" "),
});

export const EMOJI_CATEGORIES: readonly EmojiCategory[] = [
  category(
    "Smileys",
    "😀",
    "смайлы лица эмоции",
    "😀 😃 😄 😁 😆 😅 😂 🤣 😊 😇 🙂 🙃 😉 😌 😍 🥰 😘 😗 😙 😚 😋 😛 😜 🤪 😝 🤑 🤗 🤭 🤫 🤔 🤐 🤨 😐 😑 😶 😏 😒 🙄 😬 🤥 😎 🤓 🧐 😕 😟 🙁 ☹️ 😮 😯 😲 😳 🥺 😦 😧 😨 😰 😥 😢 😭 😱 😖 😣 😞 😓 😩 😪 🤤 😴 😷 🤒 🤕 🤢 🤮 🤧 🥵 🥶 🥴 😵 🤯 🤠",
  ),
  category(
    "Gestures",
    "👍",
    "жесты руки",
    "👍 👎 👊 ✊ 🤛 🤜 👏 🙌 👐 🤲 🤝 🙏 ✍️ 💅 🤳 💪 👈 👉 ☝️ 👆 🖕 👇 ✌️ 🤞 🖖 🤘 🤙 🖐️ ✋ 👋 👌 🤏",
  ),
  category("Hearts", "❤️", "сердца любовь", "❤️ 🧡 💛 💚 💙 💜 🖤 🤍 🤎 💘 💝 💖 💗 💓 💞 💕 💌 💋 💍 💎 💔 ❣️ 💟 ♥️"),
  category(
    "Animals",
    "🐱",
    "животные звери",
    "🐶 🐱 🐭 🐹 🐰 🦊 🐻 🐼 🐨 🐯 🦁 🐮 🐷 🐸 🐵 🙈 🙉 🙊 🐒 🐔 🐧 🐦 🦅 🦉 🦇 🐺 🐗 🐴 🦄 🐝 🐛 🦋 🐌 🐚 🐞 🐜 🕷️ 🐢 🐍 🦎 🦂 🦀 🦐 🦑 🐙 🐠 🐟 🐡",
  ),
  category(
    "Food",
    "🍔",
    "еда food",
    "🍎 🍏 🍐 🍊 🍋 🍌 🍉 🍇 🍓 🍈 🍒 🍑 🍍 🥥 🥝 🍅 🍆 🥑 🥕 🌽 🌶️ 🥒 🥦 🍄 🍞 🥐 🥖 🍔 🍟 🍕 🌭 🌮 🌯 🥙 🧆 🥚 🍳 🥘 🍲 🥣 🥗 🍵 ☕ 🍺 🍻 🍷 🍸 🍹",
  ),
  category(
    "Objects",
    "🎵",
    "предметы объекты",
    "⚽ 🏀 🏈 ⚾ 🥎 🎾 🎱 🏓 🎵 🎶 🎤 🎹 🎸 🎻 🥁 🎬 📷 📸 📹 🎮 🕹️ 💻 📱 ☎️ 💡 🔦 📚 📖 📝 ✏️ 📎 📋 🔑 🔒 🔓 🔨 💰 💳 🎁 🎉 🎈 🎀 🏆 🏅 🥇 🥈 🥉 ⭐",
  ),
  category("Symbols", "✅", "символы знаки", "✅ ❌ ❗ ❓ 💯 🔥 ✨ 🌟 💥 💢 💤 💨 💫 👋 👀 💬 💭 🗨️ 📢 🔔 🔕 🏳️ 🏴 🚩"),
];
