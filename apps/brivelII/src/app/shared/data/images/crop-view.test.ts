import { expect, it } from 'vitest';
import { CropCalculator, INITIAL_VIEW } from './crop-view';

const crop = new CropCalculator({ width: 2000, height: 1000 }, { width: 300, height: 300 });

it('never leaves a gap in the frame when the picture is moved, rotated and zoomed', () => {
  let view = crop.move(INITIAL_VIEW, 1000, 1000);
  expect(view).toMatchObject({ x: 150, y: 0 });
  view = crop.rotate(view, 1);
  expect(view).toMatchObject({ x: expect.closeTo(0), y: 150, turns: 1 });
  view = crop.zoomTo(crop.zoomTo(view, 3), 0.1);
  expect(view).toMatchObject({ zoom: 1, x: expect.closeTo(0), y: 150 });
});

it('keeps the point between the fingers in place while zooming', () => {
  const view = crop.zoomTo(crop.zoomTo(INITIAL_VIEW, 2), 4, 50, -20);
  // This point was 50 pixels right of the centre, and must still be there.
  expect([(50 - view.x) / 4, (-20 - view.y) / 4]).toEqual([50 / 2, -20 / 2]);
});

it('flips a rotated picture as people see it, and restores it after four rotations', () => {
  const flipped = crop.flip(crop.rotate(INITIAL_VIEW, 1), 'X');
  expect(crop.rotate(flipped, -1)).toMatchObject({ turns: 0, flipX: 1, flipY: -1 });
  let view = crop.move(crop.flip(INITIAL_VIEW, 'Y'), 40, 0);
  const before = view;
  for (let turn = 0; turn < 4; turn++) {
    view = crop.rotate(view, 1);
  }
  expect(view).toEqual({ ...before, x: expect.closeTo(before.x), y: expect.closeTo(0) });
});

it('shows a whole logo at first, and allows it to be smaller than its frame', () => {
  const loose = new CropCalculator({ width: 2000, height: 1000 }, { width: 300, height: 300 }, true, true);
  expect(loose.initialView().zoom).toBe(0.5);
  expect(loose.zoomTo(loose.initialView(), 0.01).zoom).toBe(0.2);
  const name = new CropCalculator({ width: 1600, height: 160 }, { width: 480, height: 360 }, true, true);
  expect(name.scale(name.initialView())).toBeCloseTo(480 / 1600);
  expect(name.scale(name.zoomTo(name.rotate(name.initialView(), 1), 0))).toBeLessThanOrEqual(360 / 1600);
});

it('keeps the picture rotated and flipped when the frame is rotated', () => {
  const view = crop.flip(crop.rotate(INITIAL_VIEW, 1), 'X');
  const upright = new CropCalculator({ width: 2000, height: 1000 }, { width: 300, height: 600 });
  expect(upright.initialView(view)).toEqual({ ...INITIAL_VIEW, turns: 1, flipX: -1 });
});
