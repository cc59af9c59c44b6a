import { Component, input } from '@angular/core';

const KITS = [
  { shirt: '#e8662a', trim: '#1b2a5c', ink: '#000', numbers: [7, 15, 8] },
  { shirt: '#7b1e3e', trim: '#8fcbec', ink: '#fff', numbers: [12, 5, 21] },
  { shirt: '#f7f4ea', trim: '#1d6b3a', ink: '#14503f', numbers: [4, 11, 1] },
  { shirt: '#2a4fb0', trim: '#ffd23f', ink: '#fff', numbers: [10, 6, 17] },
  { shirt: '#8fcbec', trim: '#7b1e3e', ink: '#000', numbers: [3, 14, 9] },
  { shirt: '#ffd23f', trim: '#23282b', ink: '#000', numbers: [9, 22, 13] },
  { shirt: '#23282b', trim: '#e9572b', ink: '#fff', numbers: [2, 16, 18] },
];

const SHIRT_COUNT = 24;
const SHIRT_DISTANCE = 100;
/** This many shirts hang to the left of the picture, and become visible when the row moves. */
const HIDDEN_SHIRT_COUNT = 8;

/**
 * A drawing of a dressing room, in which the shirts of many clubs hang in a row. The row moves to the side with each
 * slide of the introduction.
 */
@Component({
  selector: 'app-dressing-room',
  templateUrl: './dressing-room.component.html',
  styleUrl: './dressing-room.component.css',
})
export class DressingRoomComponent {
  readonly label = input.required<string>();
  /** The index of the slide that is shown with this drawing. */
  readonly slideIndex = input(0);

  protected readonly stripePositions = Array.from({ length: 44 }, (_, index) => index * 50 - 915);
  protected readonly benchLegPositions = [-640, -474, -308, -142, 24, 190, 356, 522, 688, 854, 1020];
  protected readonly shirts = Array.from({ length: SHIRT_COUNT }, (_, index) =>
    createShirt(index - HIDDEN_SHIRT_COUNT),
  );
}

/** Creates the shirt for a place in the row. Places to the left of the picture are negative. */
function createShirt(place: number) {
  const kit = KITS.at(place % KITS.length) as (typeof KITS)[number];
  // Each time that the same kit appears again, it has another number.
  const repetition = Math.abs(Math.floor(place / KITS.length));
  const number = kit.numbers[repetition % kit.numbers.length];
  return { ...kit, x: place * SHIRT_DISTANCE + 1, number };
}
