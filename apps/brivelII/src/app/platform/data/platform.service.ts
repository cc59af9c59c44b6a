import { Service } from '@angular/core';
import { Capacitor } from '@capacitor/core';
import { isSafari } from './is-safari';

/** The platform that the app runs on. Other services provide the features of the device. */
@Service()
export class PlatformService {
  readonly name = Capacitor.getPlatform() as 'ios' | 'android' | 'web';
  /** True in the native app, and false in a browser. */
  readonly isNative = Capacitor.isNativePlatform();
  /** True in debug builds of the native app. */
  readonly isDebug = this.isNative && !!Capacitor.DEBUG;

  /** Whether the device has Apple's calendar. It opens `webcal:` addresses, and then follows later changes. */
  readonly hasAppleCalendar = /iP(hone|ad|od)|Macintosh/.test(navigator.userAgent);

  /** Safari supports other video formats. */
  readonly isSafari = isSafari;

  /** Whether the app was opened from the home screen of an iPhone. */
  readonly isOnHomeScreen = (navigator as { standalone?: boolean }).standalone === true;

  /** Whether this is a browser on an iPhone, which can add the app to the home screen. Windows of other apps can't. */
  readonly canAddToHomeScreen =
    !this.isNative && !this.isOnHomeScreen && /iP(hone|od).*Safari/.test(navigator.userAgent);
}
