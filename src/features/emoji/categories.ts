/** The emoji of the picker in their order. All are supported by the fonts of older systems. */
export interface EmojiCategory {
  name: "Smileys" | "Gestures" | "Hearts" | "Animals" | "Food" | "Objects" | "Symbols";
  icon: string;
  /** Russian search words for the whole category. In English it is found by its name. */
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
