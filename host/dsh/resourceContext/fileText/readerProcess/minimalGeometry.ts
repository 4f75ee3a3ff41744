// The two geometry classes that the PDF engine expects of its surroundings, for computers on which the native canvas, which
// brings better ones, doesn't load. They are enough to read text, not to draw.

type Six = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

const IDENTITY: Six = [1, 0, 0, 1, 0, 0];

/** Numbers of a list or a text; anything else has none. */
export function parseMatrixInit(value: unknown): number[] {
  if (Array.isArray(value)) return value.map((entry) => (Number.isFinite(entry) ? entry : 0));
  if (typeof value !== 'string') return [];
  return (value.match(/-?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?/g) ?? []).map(Number);
}

function toSix(value: unknown): Six {
  if (value instanceof MinimalDOMMatrix) return value.fields;
  const numbers = parseMatrixInit(value);
  if (numbers.length === 6) return numbers as unknown as Six;
  if (numbers.length === 16) return [0, 1, 4, 5, 12, 13].map((place) => numbers[place]) as unknown as Six;
  return IDENTITY;
}

const numberOr = (value: unknown, otherwise: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise;

const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** Maps (x, y) to (a·x + c·y + e, b·x + d·y + f). */
export class MinimalDOMMatrix {
  a = 1;
  b = 0;
  c = 0;
  d = 1;
  e = 0;
  f = 0;

  constructor(value?: unknown) {
    this.#become(toSix(value));
  }

  get fields(): Six {
    return [this.a, this.b, this.c, this.d, this.e, this.f];
  }

  get isIdentity(): boolean {
    return this.fields.every((field, index) => field === IDENTITY[index]);
  }

  #become(six: Six): this {
    [this.a, this.b, this.c, this.d, this.e, this.f] = six;
    return this;
  }

  multiply(other?: unknown): MinimalDOMMatrix {
    const { a, b, c, d, e, f } = this;
    const o = new MinimalDOMMatrix(other);
    return new MinimalDOMMatrix([
      a * o.a + c * o.b,
      b * o.a + d * o.b,
      a * o.c + c * o.d,
      b * o.c + d * o.d,
      a * o.e + c * o.f + e,
      b * o.e + d * o.f + f,
    ]);
  }

  multiplySelf(other?: unknown): this {
    return this.#become(this.multiply(other).fields);
  }

  preMultiplySelf(other?: unknown): this {
    return this.#become(new MinimalDOMMatrix(other).multiply(this).fields);
  }

  translate(tx?: number, ty?: number): MinimalDOMMatrix {
    return this.multiply([1, 0, 0, 1, numberOr(tx, 0), numberOr(ty, 0)]);
  }

  translateSelf(tx?: number, ty?: number): this {
    return this.#become(this.translate(tx, ty).fields);
  }

  scale(sx: number, sy?: number): MinimalDOMMatrix {
    return this.multiply([sx, 0, 0, typeof sy === 'number' ? sy : sx, 0, 0]);
  }

  scaleSelf(sx: number, sy?: number): this {
    return this.#become(this.scale(sx, sy).fields);
  }

  rotate(degrees: number): MinimalDOMMatrix {
    const angle = radians(degrees);
    return this.multiply([Math.cos(angle), Math.sin(angle), -Math.sin(angle), Math.cos(angle), 0, 0]);
  }

  rotateSelf(degrees: number): this {
    return this.#become(this.rotate(degrees).fields);
  }

  skewX(degrees: number): MinimalDOMMatrix {
    return this.multiply([1, 0, Math.tan(radians(degrees)), 1, 0, 0]);
  }

  skewY(degrees: number): MinimalDOMMatrix {
    return this.multiply([1, Math.tan(radians(degrees)), 0, 1, 0, 0]);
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
    if (determinant === 0 || !Number.isFinite(determinant)) return new MinimalDOMMatrix([0, 0, 0, 0, 0, 0]);
    const [A, B, C, D] = [d / determinant, -b / determinant, -c / determinant, a / determinant];
    return new MinimalDOMMatrix([A, B, C, D, -(A * e + C * f), -(B * e + D * f)]);
  }

  invertSelf(): this {
    return this.#become(this.inverse().fields);
  }

  transformPoint(point: { readonly x?: number; readonly y?: number } = {}) {
    const x = Number(point.x) || 0;
    const y = Number(point.y) || 0;
    return { x: this.a * x + this.c * y + this.e, y: this.b * x + this.d * y + this.f, z: 0, w: 1 };
  }

  toJSON() {
    const { a, b, c, d, e, f } = this;
    return { a, b, c, d, e, f };
  }

  toString(): string {
    return `matrix(${this.fields.join(', ')})`;
  }
}

/** Takes every operation on a path and keeps its name only. */
export class MinimalPath2D {
  readonly operations: string[] = [];
  addPath = () => this.#note('addPath');
  closePath = () => this.#note('closePath');
  moveTo = () => this.#note('moveTo');
  lineTo = () => this.#note('lineTo');
  bezierCurveTo = () => this.#note('bezierCurveTo');
  quadraticCurveTo = () => this.#note('quadraticCurveTo');
  arc = () => this.#note('arc');
  arcTo = () => this.#note('arcTo');
  ellipse = () => this.#note('ellipse');
  rect = () => this.#note('rect');
  roundRect = () => this.#note('roundRect');

  #note(operation: string): void {
    this.operations.push(operation);
  }
}
