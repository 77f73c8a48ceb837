export const russian: readonly string[] = [];
