import "#app/style.css";

// Test files share one origin: each starts with empty storage.
localStorage.clear();
for (const { name } of await indexedDB.databases())
  await new Promise((done) => (indexedDB.deleteDatabase(name!).onsuccess = done));
