import { inject, Injectable } from '@angular/core';
import { ChatService } from '@app/chats/data/chat.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isLive } from '@common/members';
import type { Conversation } from '@common/wire/chats';
import type { AddressLabel, ContactLabel } from '@common/wire/contacts';
import { combineLatest, map, type Observable, startWith, switchMap } from 'rxjs';

export interface ManagedTeam {
  contactLabel: ContactLabel;
  /** The person's own place in the team. It is missing if they only manage the section above. */
  addressLabel?: AddressLabel;
  /** The team's chats, without those for matches. */
  chats: Conversation[];
  silentChats: number;
}

/** Lists the teams and groups that the signed-in person manages, with their chats. */
@Injectable({ providedIn: 'root' })
export class ManagedTeamsService {
  private readonly chats = inject(ChatService);
  private readonly labels = inject(ContactLabelService);
  private readonly account = inject(UserAccountService);

  readonly teams: Observable<ManagedTeam[]> = this.account.currentUser.pipe(
    switchMap(({ addressLabels }) =>
      combineLatest([
        this.labels.getTeamsIManage(addressLabels, true),
        this.chats.getViewConversations().pipe(startWith(undefined)),
      ]).pipe(
        map(([managed, chats]) =>
          managed.map((contactLabel) => managedTeam(contactLabel, addressLabels, chats ?? [])),
        ),
      ),
    ),
  );
}

function managedTeam(
  contactLabel: ContactLabel,
  places: AddressLabel[] = [],
  conversations: Conversation[],
): ManagedTeam {
  const { contactLabelId } = contactLabel;
  const chats = conversations.filter(
    ({ conversationType, labels }) =>
      conversationType !== 'SelectedTeam' && labels?.some((label) => label.contactLabelId === contactLabelId),
  );
  return {
    contactLabel,
    addressLabel: places.find((place) => place.contactLabelId === contactLabelId && isLive(place)),
    chats,
    silentChats: chats.filter(({ userConversationData }) => userConversationData?.silent).length,
  };
}
