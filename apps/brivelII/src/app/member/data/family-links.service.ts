import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Request } from '@common/wire/wire';

/** Changes the links between guardians and dependants. */
@Service()
export class FamilyLinksService {
  private readonly addressBook = inject(AddressBookService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  /** Saves a link between a guardian and a dependant. If this fails, it shows the error and returns false. */
  async saveLink(link: Request<'addUserRelation'>): Promise<boolean> {
    const saved = await toastOnError(this.toasts, this.socket.request('addUserRelation', link));
    if (!saved) return false;
    await this.reloadMembers(saved.guardian.userAccountId, saved.dependant.userAccountId);
    return true;
  }

  async removeLink(guardianUserId: number, dependantUserId: number): Promise<boolean> {
    const request = this.socket.request('deleteUserRelation', { guardianUserId, dependantUserId });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;
    if (!answer.deleted) {
      void this.toasts.presentToast('familyLinks.notRemoved');
      return false;
    }

    await this.reloadMembers(guardianUserId, dependantUserId);
    return true;
  }

  /** Loads the guardian and the dependant again, because the link is stored with each of them. */
  private async reloadMembers(...userAccountIds: number[]): Promise<void> {
    const requests = userAccountIds.map((id) => this.addressBook.reloadContact(id));
    await Promise.all(requests);
  }
}
