// Simple versions of the browser classes DOMMatrix and Path2D, which the PDF engine needs. They are used if the native
// canvas, which has complete versions, can't be loaded. They are enough to read text, but not to draw.

type MatrixFields = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

/**
 * Maps every point to itself. Also stands in for values that can't be read as a matrix.
 */
const IDENTITY: MatrixFields = [1, 0, 0, 1, 0, 0];

/**
 * Returns the numbers in an array or in a string such as "matrix(1, 0, 0, 1, 5, 5)". Returns an empty array for other
 * values.
 */
export function parseMatrixInit(value: unknown): number[] {
  // Replaces an unusable entry with 0 and doesn't drop it, because the length decides how the
  // numbers are read and each position has a meaning.
  if (Array.isArray(value)) return value.map((entry) => (Number.isFinite(entry) ? entry : 0));
  if (typeof value !== 'string') return [];
  // Accepts signs, bare fractions and exponents: "matrix(1, 0, 0, 1, -5, .5e1)" gives 1, 0, 0, 1,
  // -5 and 5.
  return (value.match(/-?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?/g) ?? []).map(Number);
}

function toMatrixFields(value: unknown): MatrixFields {
  if (value instanceof MinimalDOMMatrix) return value.fields;
  const numbers = parseMatrixInit(value);
  if (numbers.length === 6) return numbers as unknown as MatrixFields;
  // A 4×4 matrix is listed column by column, so the 2D part is at 0, 1, 4 and 5, and the
  // translation at 12 and 13.
  if (numbers.length === 16)
    return [0, 1, 4, 5, 12, 13].map((index) => numbers[index]) as unknown as MatrixFields;
  return IDENTITY;
}

const numberOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback;

const toRadians = (degrees: number) => (degrees * Math.PI) / 180;

/** Maps (x, y) to (a·x + c·y + e, b·x + d·y + f). */
export class MinimalDOMMatrix {
  a = 1;
  b = 0;
  c = 0;
  d = 1;
  e = 0;
  f = 0;

  constructor(value?: unknown) {
    this.#setFields(toMatrixFields(value));
  }

  /**
   * Builds a new array on each access, so a matrix made from another one doesn't share its state.
   */
  get fields(): MatrixFields {
    return [this.a, this.b, this.c, this.d, this.e, this.f];
  }

  /**
   * `===` treats -0 as 0, so the inverse of the identity, in which some zeros are negative, still
   * counts as the identity.
   */
  get isIdentity(): boolean {
    return this.fields.every((field, index) => field === IDENTITY[index]);
  }

  /**
   * The methods ending in "Self" finish here: they compute a new matrix first and then copy its
   * fields, so no field is overwritten while it is still needed.
   */
  #setFields(newFields: MatrixFields): this {
    [this.a, this.b, this.c, this.d, this.e, this.f] = newFields;
    return this;
  }

  /**
   * The result applies `other` first and then this matrix. With a scale of 2 and a translation by
   * (5, 0), e becomes 2·5 = 10, so (1, 0) maps to (12, 0).
   */
  multiply(other?: unknown): MinimalDOMMatrix {
    const { a, b, c, d, e, f } = this;
    const otherMatrix = new MinimalDOMMatrix(other);
    return new MinimalDOMMatrix([
      a * otherMatrix.a + c * otherMatrix.b,
      b * otherMatrix.a + d * otherMatrix.b,
      a * otherMatrix.c + c * otherMatrix.d,
      b * otherMatrix.c + d * otherMatrix.d,
      a * otherMatrix.e + c * otherMatrix.f + e,
      b * otherMatrix.e + d * otherMatrix.f + f,
    ]);
  }

  multiplySelf(other?: unknown): this {
    return this.#setFields(this.multiply(other).fields);
  }

  /**
   * Puts `other` on the left, so it is applied after this matrix, not before it.
   */
  preMultiplySelf(other?: unknown): this {
    return this.#setFields(new MinimalDOMMatrix(other).multiply(this).fields);
  }

  translate(tx?: number, ty?: number): MinimalDOMMatrix {
    return this.multiply([1, 0, 0, 1, numberOr(tx, 0), numberOr(ty, 0)]);
  }

  translateSelf(tx?: number, ty?: number): this {
    return this.#setFields(this.translate(tx, ty).fields);
  }

  /**
   * Without `sy`, both axes are scaled by `sx`.
   */
  scale(sx: number, sy?: number): MinimalDOMMatrix {
    return this.multiply([sx, 0, 0, typeof sy === 'number' ? sy : sx, 0, 0]);
  }

  scaleSelf(sx: number, sy?: number): this {
    return this.#setFields(this.scale(sx, sy).fields);
  }

  /**
   * A positive angle turns the x axis towards the y axis: 90 degrees maps (1, 0) to about (0, 1).
   */
  rotate(degrees: number): MinimalDOMMatrix {
    const angle = toRadians(degrees);
    return this.multiply([Math.cos(angle), Math.sin(angle), -Math.sin(angle), Math.cos(angle), 0, 0]);
  }

  rotateSelf(degrees: number): this {
    return this.#setFields(this.rotate(degrees).fields);
  }

  /**
   * Shifts x in proportion to y: 45 degrees maps (0, 1) to about (1, 1).
   */
  skewX(degrees: number): MinimalDOMMatrix {
    return this.multiply([1, 0, Math.tan(toRadians(degrees)), 1, 0, 0]);
  }

  skewY(degrees: number): MinimalDOMMatrix {
    return this.multiply([1, Math.tan(toRadians(degrees)), 0, 1, 0, 0]);
  }

  flipX(): MinimalDOMMatrix {
    return this.multiply([-1, 0, 0, 1, 0, 0]);
  }

  flipY(): MinimalDOMMatrix {
    return this.multiply([1, 0, 0, -1, 0, 0]);
  }

  inverse(): MinimalDOMMatrix {
    const { a, b, c, d, e, f } = this;
    const determinant = a * d - b * c;
    // A matrix that flattens the plane has no inverse. All fields become 0, which avoids a
    // division by zero but maps every point to (0, 0).
    if (determinant === 0 || !Number.isFinite(determinant)) return new MinimalDOMMatrix([0, 0, 0, 0, 0, 0]);
    const [A, B, C, D] = [d / determinant, -b / determinant, -c / determinant, a / determinant];
    // The translation is undone after the inverse scaling: for [2, 0, 0, 2, 10, 0], A is 0.5 and e
    // becomes -(0.5·10) = -5, so 12 maps back to 1.
    return new MinimalDOMMatrix([A, B, C, D, -(A * e + C * f), -(B * e + D * f)]);
  }

  invertSelf(): this {
    return this.#setFields(this.inverse().fields);
  }

  /**
   * Missing or unreadable coordinates count as 0. The constant z and w complete the shape of a
   * DOMPoint.
   */
  transformPoint(point: { readonly x?: number; readonly y?: number } = {}) {
    const x = Number(point.x) || 0;
    const y = Number(point.y) || 0;
    return { x: this.a * x + this.c * y + this.e, y: this.b * x + this.d * y + this.f, z: 0, w: 1 };
  }

  toJSON() {
    const { a, b, c, d, e, f } = this;
    return { a, b, c, d, e, f };
  }

  /**
   * `parseMatrixInit` can read this form back.
   */
  toString(): string {
    return `matrix(${this.fields.join(', ')})`;
  }
}

/** Records the names of the drawing operations, but not their arguments. */
export class MinimalPath2D {
  readonly operations: string[] = [];
  /**
   * Arrow functions keep `this`, so these methods also work when they are passed on without their
   * object.
   */
  addPath = () => this.#record('addPath');
  closePath = () => this.#record('closePath');
  moveTo = () => this.#record('moveTo');
  lineTo = () => this.#record('lineTo');
  bezierCurveTo = () => this.#record('bezierCurveTo');
  quadraticCurveTo = () => this.#record('quadraticCurveTo');
  arc = () => this.#record('arc');
  arcTo = () => this.#record('arcTo');
  ellipse = () => this.#record('ellipse');
  rect = () => this.#record('rect');
  roundRect = () => this.#record('roundRect');

  #record(operation: string): void {
    this.operations.push(operation);
  }
}
