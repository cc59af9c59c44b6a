import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { filter, firstValueFrom } from 'rxjs';

/** Confirms a new email address or phone number when the person opens the link that was sent to it. Then opens home. */
export const confirmSignIn: CanActivateFn = async (route) => {
  const account = inject(UserAccountService);
  const home = inject(Router).parseUrl('/app/dashboard');
  const toasts = inject(ToastService);
  const socket = inject(WebsocketService);
  await firstValueFrom(account.isAuthenticated.pipe(filter(Boolean)));
  try {
    await socket.request('confirmSignIn', { secret: String(route.params['secret']) });
    await account.getFreshUserDetails();
    void toasts.presentToastWithOptions('contacts.confirmed');
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    void toasts.presentToastWithOptions(error.message);
  }
  return home;
};
