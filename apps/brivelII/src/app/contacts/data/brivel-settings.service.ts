import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { BrivelSettings } from '@common/wire/contacts';
import { AddressBookService } from './address-book.service';

/** A manager can see a reply in the app, and can also get a push message about it. */
const VISIBLE_WITH_PUSH = { visible: true, push: true };
const HIDDEN_WITHOUT_PUSH = { visible: false, push: false };

/** Saves the settings that belong to a person and not to a device. */
@Service()
export class BrivelSettingsService {
  private readonly addressBook = inject(AddressBookService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);

  readonly settingsDefault = {
    quickUpload: false,
    responseOptions: {
      fixture: { Yes: VISIBLE_WITH_PUSH, No: VISIBLE_WITH_PUSH, Maybe: { visible: false, push: true } },
      training: { Yes: HIDDEN_WITHOUT_PUSH, No: HIDDEN_WITHOUT_PUSH, Maybe: HIDDEN_WITHOUT_PUSH },
      social: { Yes: HIDDEN_WITHOUT_PUSH, No: HIDDEN_WITHOUT_PUSH, Maybe: HIDDEN_WITHOUT_PUSH },
    },
  };

  /** Saves only the given settings. If this fails, it shows an error message and returns false. */
  saveUpdate(changes: Pick<BrivelSettings, 'responseOptions' | 'quickUpload'>): Promise<boolean> {
    return this.addressBook.changeSettings((before) => ({ ...before, ...changes }));
  }

  /** Saves the settings of another member. Only administrators may do this. */
  async saveUpdateTargetUser(brivelSettings: BrivelSettings, targetUserAccountId: number): Promise<boolean> {
    const isOwnAccount = targetUserAccountId === this.account.getCurrentUser().userAccountId;
    const changes = isOwnAccount ? { brivelSettings } : { brivelSettings, targetUserAccountId };
    const request = this.socket.request('updateBrivelSettings', changes);
    const isSaved = await toastOnError(this.toasts, request);
    if (!isSaved) return false;

    if (isOwnAccount) {
      this.account.updateContactIsMe({ ...this.account.getCurrentUser(), brivelSettings });
    }
    return true;
  }
}
