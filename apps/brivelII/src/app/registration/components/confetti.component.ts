import { afterNextRender, Component, DestroyRef, type ElementRef, inject, viewChild } from '@angular/core';

const CONFETTI_DURATION_MS = 5000;

/** A piece of confetti: its place, its movement in each frame, and how far it is turned. */
interface Piece {
  x: number;
  y: number;
  speedX: number;
  speedY: number;
  rotation: number;
  colour: string;
}

/** The width and height of a piece, in pixels. */
const PIECE_SIZE = 9;
const AIR_RESISTANCE = 0.98;
const GRAVITY = 0.35;
const LEFT_SIDE = 0;
const RIGHT_SIDE = 1;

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
        this.startAnimation();
      }
    });
    inject(DestroyRef).onDestroy(() => cancelAnimationFrame(this.frame));
  }

  private startAnimation(): void {
    const { nativeElement: canvas } = this.canvas();
    canvas.width = innerWidth;
    canvas.height = innerHeight;
    const context = canvas.getContext('2d');
    if (!context) return;

    const style = getComputedStyle(canvas);
    const colours = ['--club-first', '--club-second'].map((name) => style.getPropertyValue(name));
    const endTime = performance.now() + CONFETTI_DURATION_MS;
    const drawFrame = (time: number) => {
      if (time < endTime) {
        this.addPiecesFromSide(LEFT_SIDE, canvas, colours);
        this.addPiecesFromSide(RIGHT_SIDE, canvas, colours);
      }
      context.clearRect(0, 0, canvas.width, canvas.height);
      for (const piece of this.pieces) {
        this.moveAndDrawPiece(piece, context);
      }
      const hasVisiblePieces = this.pieces.some(({ y }) => y < canvas.height);
      if (hasVisiblePieces) {
        this.frame = requestAnimationFrame(drawFrame);
      }
    };
    this.frame = requestAnimationFrame(drawFrame);
  }

  /** Throws a piece of confetti in each colour, upwards and towards the middle. */
  private addPiecesFromSide(side: number, { width, height }: HTMLCanvasElement, colours: string[]): void {
    for (const colour of colours) {
      const degrees = 60 + (Math.random() - 0.5) * 55;
      const angle = (degrees * Math.PI) / 180;
      const speed = 10 + Math.random() * 12;
      const direction = side === LEFT_SIDE ? 1 : -1;
      this.pieces.push({
        x: side * width,
        y: height / 2,
        speedX: Math.cos(angle) * speed * direction,
        speedY: -Math.sin(angle) * speed,
        rotation: Math.random() * 6,
        colour,
      });
    }
  }

  private moveAndDrawPiece(piece: Piece, context: CanvasRenderingContext2D): void {
    piece.x += piece.speedX;
    piece.y += piece.speedY;
    piece.speedX *= AIR_RESISTANCE;
    piece.speedY = piece.speedY * AIR_RESISTANCE + GRAVITY;
    piece.rotation += 0.1;
    // A turning piece of paper looks flatter when it is seen from its side.
    const visibleHeight = PIECE_SIZE * Math.abs(Math.cos(piece.rotation));
    context.fillStyle = piece.colour;
    context.fillRect(piece.x, piece.y, PIECE_SIZE, visibleHeight);
  }
}
