/**
 * Records in local storage whose keys don't name their account. Their keys are listed, so that all of them can be removed with
 * an account, even while the code that stored them is not loaded.
 */
import { useStoredValue } from "#shared/lib/storage/storedValue";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const listedKeys = () => useStoredValue<string[]>("common_records", []);

export function storeSharedRecord(key: string, value: string): void {
  storeIfSpace(key, value);
  const { value: keys, setLSValue } = listedKeys();
  if (!keys.includes(key)) setLSValue([...keys, key]);
}

export function removeSharedRecords(): void {
  const { value: keys, setLSValue } = listedKeys();
  for (const key of keys) localStorage.removeItem(key);
  setLSValue([]);
}
