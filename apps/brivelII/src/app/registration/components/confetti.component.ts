import { afterNextRender, Component, DestroyRef, type ElementRef, inject, viewChild } from '@angular/core';

const LASTS = 5000;

interface Piece {
  x: number;
  y: number;
  across: number;
  down: number;
  turn: number;
  colour: string;
}

/** Throws confetti in the club's colours from both sides, unless the person prefers reduced motion. */
@Component({
  selector: 'app-confetti',
  template: `<canvas #canvas aria-hidden="true"></canvas>`,
  styles: `
    canvas {
      position: fixed;
      inset: 0;
      inline-size: 100%;
      block-size: 100%;
      pointer-events: none;
    }
  `,
})
export class ConfettiComponent {
  private readonly canvas = viewChild.required<ElementRef<HTMLCanvasElement>>('canvas');
  private readonly pieces: Piece[] = [];
  private frame = 0;

  constructor() {
    afterNextRender(() => {
      if (!matchMedia('(prefers-reduced-motion: reduce)').matches) {
        this.start();
      }
    });
    inject(DestroyRef).onDestroy(() => cancelAnimationFrame(this.frame));
  }

  private start(): void {
    const { nativeElement: canvas } = this.canvas();
    Object.assign(canvas, { width: innerWidth, height: innerHeight });
    const context = canvas.getContext('2d');
    if (!context) return;

    const style = getComputedStyle(canvas);
    const colours = ['--club-first', '--club-second'].map((name) => style.getPropertyValue(name));
    const end = performance.now() + LASTS;
    const draw = (now: number) => {
      if (now < end) {
        for (const side of [0, 1]) {
          this.throwFrom(side, canvas, colours);
        }
      }
      context.clearRect(0, 0, canvas.width, canvas.height);
      for (const piece of this.pieces) {
        this.move(piece, context);
      }
      const isLeft = this.pieces.some(({ y }) => y < canvas.height);
      if (isLeft) {
        this.frame = requestAnimationFrame(draw);
      }
    };
    this.frame = requestAnimationFrame(draw);
  }

  /** Throws a piece of confetti in each colour, upwards and towards the middle. */
  private throwFrom(side: number, { width, height }: HTMLCanvasElement, colours: string[]): void {
    for (const colour of colours) {
      const angle = ((60 + (Math.random() - 0.5) * 55) * Math.PI) / 180;
      const speed = 10 + Math.random() * 12;
      const across = Math.cos(angle) * speed * (side ? -1 : 1);
      this.pieces.push({
        x: side * width,
        y: height / 2,
        across,
        down: -Math.sin(angle) * speed,
        turn: Math.random() * 6,
        colour,
      });
    }
  }

  private move(piece: Piece, context: CanvasRenderingContext2D): void {
    piece.x += piece.across;
    piece.y += piece.down;
    piece.across *= 0.98;
    piece.down = piece.down * 0.98 + 0.35;
    piece.turn += 0.1;
    context.fillStyle = piece.colour;
    context.fillRect(piece.x, piece.y, 9, 9 * Math.abs(Math.cos(piece.turn)));
  }
}
