import { Injectable } from '@angular/core';
import { Capacitor } from '@capacitor/core';

/** Where the app runs. What only a device offers is asked of the services beside this one. */
@Injectable({ providedIn: 'root' })
export class PlatformService {
  readonly name = Capacitor.getPlatform() as 'ios' | 'android' | 'web';
  /** Inside the native shell, not in a browser. */
  readonly isNative = Capacitor.isNativePlatform();
  /** A developer's build of the native shell. */
  readonly isDebug = this.isNative && !!Capacitor.DEBUG;

  /** Its engine plays other kinds of video than the rest, and every browser of an iPhone has it. */
  readonly isSafari =
    /iP(hone|ad|od)/.test(navigator.userAgent) ||
    (/Safari/.test(navigator.userAgent) && !/Chrom(e|ium)|Android/.test(navigator.userAgent));
}
