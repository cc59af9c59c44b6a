import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { BrivelSettings } from '@common/wire/contacts';

const pushed = { visible: true, push: true };
const silent = { visible: false, push: false };

/** Saves settings that belong to the person's account, so that they apply on all devices. */
@Injectable({ providedIn: 'root' })
export class BrivelSettingsService {
  private readonly addressBook = inject(AddressBookService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly wss = inject(WebsocketService);

  readonly settingsDefault = {
    quickUpload: false,
    responseOptions: {
      fixture: { Yes: pushed, No: pushed, Maybe: { visible: false, push: true } },
      training: { Yes: silent, No: silent, Maybe: silent },
      social: { Yes: silent, No: silent, Maybe: silent },
    },
  };

  /** Saves only the settings that have changed. If this fails, it shows an error message and returns false. */
  saveUpdate(changes: Pick<BrivelSettings, 'responseOptions' | 'quickUpload'>): Promise<boolean> {
    return this.addressBook.changeSettings((before) => ({ ...before, ...changes }));
  }

  /** Saves the settings of another member. Only administrators may do this. */
  async saveUpdateTargetUser(brivelSettings: BrivelSettings, targetUserAccountId: number): Promise<boolean> {
    const own = this.account.getCurrentUser();
    const isMe = targetUserAccountId === own.userAccountId;
    const request = this.wss.request('updateBrivelSettings', {
      brivelSettings,
      ...(!isMe && { targetUserAccountId }),
    });
    if (!(await toastOnError(this.toasts, request))) return false;

    if (isMe) {
      this.account.updateContactIsMe({ ...this.account.getCurrentUser(), brivelSettings });
    }
    return true;
  }
}
