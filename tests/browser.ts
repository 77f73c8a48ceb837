import "#app/style.css";

// Test files share one origin, so each must clear the storage first.
localStorage.clear();
for (const { name } of await indexedDB.databases())
  await new Promise((done) => (indexedDB.deleteDatabase(name!).onsuccess = done));
