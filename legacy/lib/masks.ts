interface Mask {
  /** Must have exactly `precision` decimals. */
  value?: string | number;
  precision?: number;
  decimal?: string;
  thousands?: string;
  prefix?: string;
  suffix?: string;
  allowNegative?: boolean;
}

/** Formats a number: "-1234.50" gives "-1,234.50" with a precision of 2. A prefix is placed after the sign. */
export function maskValue({
  value,
  precision,
  decimal,
  thousands,
  prefix,
  suffix,
  allowNegative = true,
}: Mask): string {
  const text = String(value || 0);
  const places = precision || 0;
  const digits = text.replace(/\D/g, "").padStart(places + 1, "0");
  const whole = digits.slice(0, digits.length - places).replace(/^0+(?=\d)/, "");
  const grouped = whole.replace(/\B(?=(?:\d{3})+$)/g, () => thousands || ",");
  const fraction = places ? (decimal || ".") + digits.slice(-places) : "";
  const sign = allowNegative && text.includes("-") ? "-" : "";
  return `${sign}${prefix || ""}${grouped}${fraction}${suffix || ""}`;
}
