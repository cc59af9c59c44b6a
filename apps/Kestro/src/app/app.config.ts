import { APP_BASE_HREF } from '@angular/common';
import { provideHttpClient, withInterceptors, withXhr } from '@angular/common/http';
import {
  type ApplicationConfig,
  ErrorHandler,
  inject,
  provideAppInitializer,
  provideBrowserGlobalErrorListeners,
} from '@angular/core';
import { provideRouter, RouteReuseStrategy, type Routes, withComponentInputBinding } from '@angular/router';
import { AREA_SLOTS } from '@app/area-slots';
import { visitorRoutes } from '@app/check-in/visitor.routes';
import { httpTimeoutInterceptor, urlRewriteInterceptor } from '@app/platform/data/http-interceptors';
import { LanguageService } from '@app/platform/data/language.service';
import { MessageFormatCompiler } from '@app/platform/data/message-format';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { AppErrorHandler } from '@app/session/data/app-error-handler';
import { IonicRouteStrategy } from '@ionic/angular/ionic-route-strategy';
import { provideIonicAngular } from '@ionic/angular/provide';
import { iosTransitionAnimation } from '@ionic/core/components';
import {
  provideTranslateCompiler,
  provideTranslateLoader,
  provideTranslateService,
} from '@ngx-translate/core';
import { CheckInDictionaries } from './dictionaries';

/** All other addresses belong to the club app, so load them from the server. */
const otherAddresses: Routes = [
  {
    path: '**',
    canActivate: [
      (_: unknown, { url }: { url: string }) => {
        location.assign(url);
        return false;
      },
    ],
    children: [],
  },
];

export const appConfig: ApplicationConfig = {
  providers: [
    provideBrowserGlobalErrorListeners(),
    { provide: ErrorHandler, useClass: AppErrorHandler },
    provideAppInitializer(() => {
      inject(ResolutionService);
      return inject(LanguageService).start();
    }),
    { provide: AREA_SLOTS, useValue: [] },
    // The app's files are in their own folder, but its pages have the same addresses as in the club app.
    { provide: APP_BASE_HREF, useValue: '/' },
    provideHttpClient(withXhr(), withInterceptors([httpTimeoutInterceptor, urlRewriteInterceptor])),
    provideRouter([...visitorRoutes, ...otherAddresses], withComponentInputBinding()),
    { provide: RouteReuseStrategy, useClass: IonicRouteStrategy },
    provideIonicAngular({
      mode: 'ios',
      useSetInputAPI: true,
      innerHTMLTemplatesEnabled: true,
      // Otherwise Ionic downloads the animation with the first step, and visitors without a connection are stuck there.
      navAnimation: iosTransitionAnimation,
      animated: !matchMedia('(prefers-reduced-motion: reduce)').matches,
    }),
    provideTranslateService({
      loader: provideTranslateLoader(CheckInDictionaries),
      compiler: provideTranslateCompiler(MessageFormatCompiler),
    }),
  ],
};
