import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isCurrent, isLive, labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { told } from './told';

/** All of the club's members, fresh from the server: also those whom the address book leaves out. */
@Injectable({ providedIn: 'root' })
export class MembersService {
  private readonly wss = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);

  /** The deleted ones, too. False when the server refused, which the person was told. */
  async getMembers(): Promise<Contact[] | false> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const request = this.wss.request('getMembers', { addressBookId }, { noDuplicates: true });
    const answer = await told(this.toasts, request);
    return answer && answer.contacts;
  }

  /** The members, and of them those on live labels of the given sections; no section stands for all. */
  async getMembersInSections(
    sectionIds: number[],
    labels: ContactLabel[],
  ): Promise<{ allMembers: Contact[]; membersInSection: Contact[] } | false> {
    const allMembers = await this.getMembers();
    if (!allMembers) return false;
    if (!sectionIds.length) return { allMembers, membersInSection: allMembers };
    const within = labelsById(
      labels.filter(
        (label) =>
          isLive(label) &&
          isCurrent(label) &&
          [label.contactLabelId, label.parentSectionContactLabelId].some((id) => sectionIds.includes(id)),
      ),
    );
    const membersInSection = allMembers.filter(({ addressLabels }) =>
      addressLabels.some((place) => isLive(place) && within.has(place.contactLabelId)),
    );
    return { allMembers, membersInSection };
  }
}
