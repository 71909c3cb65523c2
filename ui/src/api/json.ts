// JSON in which `group_bits` is a bigint: its values exceed 2^53, so a number would round them.
// Quotes inside a JSON string are escaped, so these patterns can only match a real key.

export function parseJson(text: string): unknown {
  if (!text.includes('"group_bits"')) return JSON.parse(text);
  const quoted = text.replace(/([{,]\s*"group_bits"\s*:\s*)(\d+)/g, '$1"$2"');
  return JSON.parse(quoted, (key, value) =>
    key === 'group_bits' && typeof value === 'string' && /^\d+$/.test(value)
      ? BigInt(value)
      : value,
  );
}

export function stringifyJson(value: unknown): string {
  const text = JSON.stringify(value, (_, item) => (typeof item === 'bigint' ? `${item}` : item));
  return text.replace(/([{,]"group_bits":)"(\d+)"/g, '$1$2');
}
