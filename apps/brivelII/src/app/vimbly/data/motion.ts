import { signal } from '@angular/core';

/** The highest value for the motion in one direction. */
const MAX_MOTION = 10;
const limitMotion = (value: number) => Math.max(-MAX_MOTION, Math.min(MAX_MOTION, value));

/** Converts the device's motion into three numbers, which show how steadily somebody is filming. */
export function calculateMotion({
  acceleration,
  rotationRate,
}: Pick<DeviceMotionEvent, 'acceleration' | 'rotationRate'>) {
  const { x, y, z } = acceleration ?? {};
  const { alpha, beta, gamma } = rotationRate ?? {};
  const accX = limitMotion((x ?? 0) + (gamma ?? 0) + (alpha ?? 0));
  const accY = limitMotion((y ?? 0) + (beta ?? 0) + (alpha ?? 0));
  return { accX, accY, accMag: Math.abs(accX) + Math.abs(accY) + Math.abs(z ?? 0) };
}

/** Measures the motion of the device during filming. */
export class Motion {
  readonly measurements = signal({ accX: 0, accY: 0, accMag: 0 });

  /**
   * Starts measuring. Call this during a tap, because an iPhone asks for permission only then. If the user refuses, the
   * values stay 0.
   */
  async start(): Promise<void> {
    if (typeof DeviceMotionEvent === 'undefined') return;
    const { requestPermission } = DeviceMotionEvent as { requestPermission?: () => Promise<string> };
    const permission = await requestPermission?.call(DeviceMotionEvent).catch(() => 'denied');
    if (permission !== 'denied') {
      addEventListener('devicemotion', this.updateMeasurements);
    }
  }

  stop(): void {
    removeEventListener('devicemotion', this.updateMeasurements);
  }

  private readonly updateMeasurements = (event: DeviceMotionEvent) =>
    this.measurements.set(calculateMotion(event));
}
