/**
 * Records in local storage whose keys don't name the account that they came from. Whoever stores one does it here: so all of
 * them go when an account is removed, also those of code that is not loaded then.
 */
import { useStoredValue } from "#shared/lib/storage/storedValue";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const stored = () => useStoredValue<string[]>("common_records", []);

export function storeSharedRecord(key: string, value: string): void {
  storeIfSpace(key, value);
  const { value: keys, setLSValue } = stored();
  if (!keys.includes(key)) setLSValue([...keys, key]);
}

export function removeSharedRecords(): void {
  const { value: keys, setLSValue } = stored();
  for (const key of keys) localStorage.removeItem(key);
  setLSValue([]);
}
