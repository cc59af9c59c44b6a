import { Component, input } from '@angular/core';

const kits = [
  { shirt: '#e8662a', trim: '#1b2a5c', ink: '#000', numbers: [7, 15, 8] },
  { shirt: '#7b1e3e', trim: '#8fcbec', ink: '#fff', numbers: [12, 5, 21] },
  { shirt: '#f7f4ea', trim: '#1d6b3a', ink: '#14503f', numbers: [4, 11, 1] },
  { shirt: '#2a4fb0', trim: '#ffd23f', ink: '#fff', numbers: [10, 6, 17] },
  { shirt: '#8fcbec', trim: '#7b1e3e', ink: '#000', numbers: [3, 14, 9] },
  { shirt: '#ffd23f', trim: '#23282b', ink: '#000', numbers: [9, 22, 13] },
  { shirt: '#23282b', trim: '#e9572b', ink: '#fff', numbers: [2, 16, 18] },
];

/** A picture of a dressing room with the shirts of many clubs. The rail moves with each slide. */
@Component({
  selector: 'app-dressing-room',
  templateUrl: './dressing-room.component.html',
  styleUrl: './dressing-room.component.css',
})
export class DressingRoomComponent {
  readonly label = input.required<string>();
  /** The number of pegs by which the rail has moved. */
  readonly slideIndex = input(0);

  protected readonly stripePositions = Array.from({ length: 44 }, (_, index) => index * 50 - 915);
  protected readonly benchLegPositions = [-640, -474, -308, -142, 24, 190, 356, 522, 688, 854, 1020];
  protected readonly shirts = Array.from({ length: 24 }, (_, index) => {
    const place = index - 8;
    const kit = kits[(place + 2 * kits.length) % kits.length] as (typeof kits)[number];
    return { ...kit, x: place * 100 + 1, number: kit.numbers[Math.abs(Math.floor(place / kits.length)) % 3] };
  });
}
