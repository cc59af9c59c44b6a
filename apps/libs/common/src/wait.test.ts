import { expect, it, vi } from 'vitest';
import { wait, withTimeout } from './wait';

it('waits for a result until the timeout, and leaves no timer behind', async () => {
  vi.useFakeTimers();
  try {
    const after = (time: number) => wait(time).then(() => 'answer');
    const asked = [
      withTimeout(after(10), 50),
      withTimeout(after(90), 50),
      withTimeout(after(90), 50, 'late'),
    ];
    const refused = withTimeout(Promise.reject(new Error('No')), 50);
    await expect(refused).rejects.toThrow('No');
    await vi.advanceTimersByTimeAsync(50);
    expect(await Promise.all(asked)).toEqual(['answer', undefined, 'late']);
    await vi.advanceTimersByTimeAsync(40);
    expect(vi.getTimerCount()).toBe(0);

    // An error after the timeout is ignored.
    const failing = after(90).then(() => Promise.reject(new Error('Too late to matter')));
    const given = withTimeout(failing, 50, 'late');
    await vi.advanceTimersByTimeAsync(100);
    expect(await given).toBe('late');
  } finally {
    vi.useRealTimers();
  }
});
