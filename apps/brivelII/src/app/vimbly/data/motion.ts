import { signal } from '@angular/core';

/** From the middle, in either direction. */
const MOST = 10;
const within = (value: number) => Math.max(-MOST, Math.min(MOST, value));

/** How a device is moved: a still hand makes a good film. */
export function motionOf({
  acceleration,
  rotationRate,
}: Pick<DeviceMotionEvent, 'acceleration' | 'rotationRate'>) {
  const { x = 0, y = 0, z = 0 } = acceleration ?? {};
  const { alpha = 0, beta = 0, gamma = 0 } = rotationRate ?? {};
  const [accX, accY] = [
    within((x ?? 0) + (gamma ?? 0) + (alpha ?? 0)),
    within((y ?? 0) + (beta ?? 0) + (alpha ?? 0)),
  ];
  return { accX, accY, accMag: Math.abs(accX) + Math.abs(accY) + Math.abs(z ?? 0) };
}

/** Follows the motion of the device while somebody films. */
export class Motion {
  readonly figures = signal({ accX: 0, accY: 0, accMag: 0 });

  /** Right after a tap: some devices ask first. Who doesn't allow it films without. */
  async start(): Promise<void> {
    if (typeof DeviceMotionEvent === 'undefined') return;
    const { requestPermission } = DeviceMotionEvent as { requestPermission?: () => Promise<string> };
    const answer = await requestPermission?.call(DeviceMotionEvent).catch(() => 'denied');
    if (answer !== 'denied') {
      addEventListener('devicemotion', this.follow);
    }
  }

  stop(): void {
    removeEventListener('devicemotion', this.follow);
  }

  private readonly follow = (event: DeviceMotionEvent) => this.figures.set(motionOf(event));
}
