// Signatures as pictures: a typed name, and strokes of a mouse, a pen or a finger.

const ink = '#1e40af';

/** A long name runs off the right edge. */
export function renderTypedSignatureToDataUrl(name: string): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 600, height: 120 });
  const context = canvas.getContext('2d')!;
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.fillStyle = ink;
  context.font = 'italic 56px "Brush Script MT", "Lucida Handwriting", cursive';
  context.fillText(name, 20, 80);
  return canvas.toDataURL('image/png');
}

class SignaturePad {
  /** A stroke was drawn since the canvas was prepared or cleared. */
  hasInk = false;
  private isPenDown = false;
  private isWired = false;

  private get canvas(): HTMLCanvasElement {
    return document.getElementById('signatureCanvas') as HTMLCanvasElement;
  }

  /** What is drawn already stays visible, but asks for another stroke. */
  prepare(): void {
    const context = this.canvas.getContext('2d')!;
    Object.assign(context, { lineWidth: 2, lineCap: 'round', strokeStyle: ink });
    this.hasInk = false;
    if (this.isWired) return;
    this.isWired = true;
    const { canvas } = this;
    canvas.addEventListener('mousedown', (event) => this.begin(event));
    canvas.addEventListener('mousemove', (event) => this.draw(event));
    for (const end of ['mouseup', 'mouseleave']) canvas.addEventListener(end, () => this.lift());
    // A phone would scroll the page under the finger.
    const touch = (type: string, follow: (point: Touch) => void) =>
      canvas.addEventListener(
        type,
        (event) => {
          event.preventDefault();
          const [point] = (event as TouchEvent).touches;
          if (point) follow(point);
          else this.lift();
        },
        { passive: false },
      );
    touch('touchstart', (point) => this.begin(point));
    touch('touchmove', (point) => this.draw(point));
    touch('touchend', () => this.lift());
  }

  clear(): void {
    this.canvas.getContext('2d')!.clearRect(0, 0, this.canvas.width, this.canvas.height);
    this.hasInk = false;
  }

  private begin(pointer: Pick<Touch, 'clientX' | 'clientY'>): void {
    this.isPenDown = true;
    const context = this.canvas.getContext('2d')!;
    context.beginPath();
    context.moveTo(...this.placeOf(pointer));
  }

  private draw(pointer: Pick<Touch, 'clientX' | 'clientY'>): void {
    if (!this.isPenDown) return;
    const context = this.canvas.getContext('2d')!;
    context.lineTo(...this.placeOf(pointer));
    context.stroke();
    this.hasInk = true;
  }

  private lift(): void {
    this.isPenDown = false;
  }

  /** The canvas is shown as wide as the dialog, whatever it measures itself. */
  private placeOf({ clientX, clientY }: Pick<Touch, 'clientX' | 'clientY'>): [x: number, y: number] {
    const { canvas } = this;
    const box = canvas.getBoundingClientRect();
    return [((clientX - box.left) * canvas.width) / box.width, ((clientY - box.top) * canvas.height) / box.height];
  }
}

export const signaturePad = new SignaturePad();

export const initCanvas = (): void => signaturePad.prepare();
