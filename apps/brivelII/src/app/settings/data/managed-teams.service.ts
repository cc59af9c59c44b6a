import { inject, Service } from '@angular/core';
import { ChatService } from '@app/chats/data/chat.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isLive } from '@common/members';
import type { Conversation } from '@common/wire/chats';
import type { AddressLabel, ContactLabel } from '@common/wire/contacts';
import { combineLatest, map, type Observable, startWith, switchMap } from 'rxjs';

export interface ManagedTeam {
  contactLabel: ContactLabel;
  /** The person's own role in the team. It is missing if they manage the team only through its section. */
  addressLabel?: AddressLabel;
  /** The team's chats, without those for matches. */
  chats: Conversation[];
  silentChats: number;
}

/** Lists the teams and groups that the signed-in person manages, with their chats. */
@Service()
export class ManagedTeamsService {
  private readonly chats = inject(ChatService);
  private readonly labels = inject(ContactLabelService);
  private readonly account = inject(UserAccountService);

  readonly teams: Observable<ManagedTeam[]> = this.account.currentUser.pipe(
    switchMap(({ addressLabels }) => this.teamsManagedWith(addressLabels)),
  );

  /** Returns the teams that somebody with these roles manages. */
  private teamsManagedWith(addressLabels: AddressLabel[] | undefined): Observable<ManagedTeam[]> {
    const contactLabels = this.labels.getLabelsIManage(addressLabels);
    // The teams should appear before the chats are loaded.
    const conversations = this.chats.getViewConversations().pipe(startWith(undefined));
    return combineLatest([contactLabels, conversations]).pipe(
      map(([managedLabels, chats = []]) =>
        managedLabels.map((contactLabel) => toManagedTeam(contactLabel, addressLabels, chats)),
      ),
    );
  }
}

function toManagedTeam(
  contactLabel: ContactLabel,
  addressLabels: AddressLabel[] = [],
  conversations: Conversation[],
): ManagedTeam {
  const isOfTeam = ({ contactLabelId }: { contactLabelId: number }) =>
    contactLabelId === contactLabel.contactLabelId;
  const ownRole = addressLabels.find((addressLabel) => isOfTeam(addressLabel) && isLive(addressLabel));
  const chats = conversations.filter(({ conversationType, labels }) => {
    const isForMatch = conversationType === 'SelectedTeam';
    return !isForMatch && labels?.some(isOfTeam);
  });
  const silentChats = chats.filter(({ userConversationData }) => userConversationData?.silent);
  return { contactLabel, addressLabel: ownRole, chats, silentChats: silentChats.length };
}
