import { signal } from '@angular/core';

/** The maximum distance from the centre in each direction. */
const MOST = 10;
const within = (value: number) => Math.max(-MOST, Math.min(MOST, value));

/** Converts the device's motion into three numbers, which show how steadily somebody is filming. */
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

/** Measures the motion of the device during filming. */
export class Motion {
  readonly figures = signal({ accX: 0, accY: 0, accMag: 0 });

  /**
   * Has to be called directly after a tap, because some devices ask for permission. If the person refuses, there are no
   * values.
   */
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
