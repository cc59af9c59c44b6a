/*
 * Starts and stops an animation through a native plugin. On other platforms both methods resolve
 * without doing anything, so callers don't have to check the platform.
 */
import { inject, Service } from '@angular/core';
import { registerPlugin } from '@capacitor/core';
import { PlatformService } from './platform.service';

const NativeAnimation = registerPlugin<{
  show(options: { location: string }): Promise<void>;
  hide(): Promise<void>;
}>('NativeAnimation');

/** Plays an animation over the whole screen of a phone. Browsers don't support it. */
@Service()
export class NativeAnimationService {
  private readonly isNative = inject(PlatformService).isNative;

  async show(location = 'public/assests/rocket.json'): Promise<void> {
    // Waits until the previous animation is hidden. If this fails, the new one doesn't start.
    await this.hide();
    if (this.isNative) {
      await NativeAnimation.show({ location });
    }
  }

  async hide(): Promise<void> {
    if (this.isNative) {
      await NativeAnimation.hide();
    }
  }
}
