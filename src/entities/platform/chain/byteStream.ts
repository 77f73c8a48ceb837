/** Reads and writes the wire format of transactions. All integers are little-endian. */
const OUT_OF_RANGE = "RangeError: value out of range";

/**
 * A cursor over bytes that it does not copy: the methods read at `offset` and move it forward, so
 * fields must be read in their wire order.
 */
export class ByteReader {
  readonly #bytes: Uint8Array;
  readonly #view: DataView;
  offset = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
    // The offset and length matter when `bytes` is a part of a larger buffer; without them the
    // view would start at the beginning of that buffer.
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  }

  get atEnd(): boolean {
    return this.offset === this.#bytes.length;
  }

  /**
   * Returns the position before the move, which is where the caller then reads. The move comes
   * first, so `offset` has advanced even if the read throws.
   */
  #skip(size: number): number {
    this.offset += size;
    return this.offset - size;
  }

  uint8 = () => this.#view.getUint8(this.#skip(1));
  int32 = () => this.#view.getInt32(this.#skip(4), true);
  uint32 = () => this.#view.getUint32(this.#skip(4), true);

  uint64(): number {
    // Read as a BigInt because a number is exact only up to 2^53 - 1; larger values throw instead
    // of being rounded.
    const value = this.#view.getBigUint64(this.#skip(8), true);
    if (value > Number.MAX_SAFE_INTEGER) throw new Error(OUT_OF_RANGE);
    return Number(value);
  }

  /** Bitcoin's integer of 1, 3, 5 or 9 bytes. */
  varint(): number {
    // A first byte below 0xfd is the value itself; otherwise it tells the width that follows. The
    // bytes fd 00 01 give 256.
    const first = this.uint8();
    if (first < 0xfd) return first;
    if (first === 0xfd) return this.#view.getUint16(this.#skip(2), true);
    return first === 0xfe ? this.uint32() : this.uint64();
  }

  slice(length: number): Uint8Array {
    // Needed because `slice` of a typed array would silently return fewer bytes at the end. The
    // result is a copy, independent of the input.
    if (this.offset + length > this.#bytes.length) throw new Error("Cannot read slice out of bounds");
    const start = this.#skip(length);
    return this.#bytes.slice(start, this.offset);
  }

  varSlice = () => this.slice(this.varint());
}

/**
 * Must agree with `ByteWriter.varint`, which picks its marker by this size: 252 takes 1 byte, 253
 * takes 3, and 65536 takes 5.
 */
export const varintSize = (value: number): number =>
  value < 0xfd ? 1 : value <= 0xffff ? 3 : value <= 0xffffffff ? 5 : 9;

export const varSliceSize = (bytes: Uint8Array): number => varintSize(bytes.length) + bytes.length;

/**
 * Writes into the caller's array, which never grows, so its size must be worked out beforehand,
 * for instance with `varSliceSize`.
 */
export class ByteWriter {
  readonly #bytes: Uint8Array;
  readonly #view: DataView;
  offset: number;

  constructor(bytes: Uint8Array, offset = 0) {
    this.#bytes = bytes;
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    this.offset = offset;
  }

  #skip(size: number): number {
    this.offset += size;
    return this.offset - size;
  }

  uint8(value: number): void {
    this.#view.setUint8(this.#skip(1), value);
  }

  int32(value: number): void {
    // `value | 0` wraps, cuts off fractions and turns NaN into 0, so a difference reveals a number
    // that does not fit: 2^31 would become -2^31.
    if (value !== (value | 0)) throw new RangeError("Value does not fit a signed 32-bit integer");
    this.#view.setInt32(this.#skip(4), value, true);
  }

  uint32(value: number): void {
    // The same test for unsigned values: -1 >>> 0 is 4294967295, so -1 is refused.
    if (value !== value >>> 0) throw new RangeError("Value does not fit an unsigned 32-bit integer");
    this.#view.setUint32(this.#skip(4), value, true);
  }

  uint64(value: number): void {
    if (typeof value !== "number") throw new Error("cannot write a non-number as a number");
    if (value < 0) throw new Error("specified a negative value for writing an unsigned value");
    if (value > Number.MAX_SAFE_INTEGER) throw new Error(OUT_OF_RANGE);
    // Also catches NaN, which passes both comparisons above.
    if (!Number.isInteger(value)) throw new Error("value has a fractional component");
    this.#view.setBigUint64(this.#skip(8), BigInt(value), true);
  }

  varint(value: number): void {
    const size = varintSize(value);
    if (size === 1) return this.uint8(value);
    // The marker byte precedes the little-endian value: 253 is written as fd fd 00, and 70000 as
    // fe 70 11 01 00.
    this.uint8(size === 3 ? 0xfd : size === 5 ? 0xfe : 0xff);
    if (size === 3) this.#view.setUint16(this.#skip(2), value, true);
    else if (size === 5) this.uint32(value);
    else this.uint64(value);
  }

  slice(bytes: Uint8Array): void {
    // Checked before `#skip`, so `offset` stays in place when the bytes do not fit.
    if (this.offset + bytes.length > this.#bytes.length) throw new Error("Cannot write slice out of bounds");
    this.#bytes.set(bytes, this.#skip(bytes.length));
  }

  varSlice(bytes: Uint8Array): void {
    this.varint(bytes.length);
    this.slice(bytes);
  }
}
