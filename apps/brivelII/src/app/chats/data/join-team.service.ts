import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { MemberPageService } from '@app/home/data/member-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isInConversation } from '@common/conversations';
import { firstDefinedValue } from '@common/loadable';
import { fullName, isInCurrentSeason, isLive, relativeIds } from '@common/members';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { filter, firstValueFrom } from 'rxjs';

/**
 * Opens the profile, or joins the team, for which a message or notification asks. People can do this for themselves and
 * their children only.
 */
@Injectable({ providedIn: 'root' })
export class JoinTeamService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(StoredLabelsService);
  private readonly language = inject(LanguageService);
  private readonly members = inject(MemberPageService);
  private readonly roles = inject(ClubRolesService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  joinTeamAlert(
    { conversationMessageId }: ConversationMessage,
    link: string,
    conversation: Conversation | undefined,
  ): Promise<void> {
    return this.askToJoin(link, this.familyIdsInChat(conversation), conversationMessageId);
  }

  joinFromNotification(link: string, dependants?: readonly number[]): Promise<void> {
    return this.askToJoin(link, this.familyIdsOf(dependants));
  }

  /** Opens the profile that a message in the chat is about. This may be that of the reader's child. */
  openProfileInChat(conversation: Conversation | undefined): Promise<void> {
    return this.chooseAndOpenProfile(this.familyIdsInChat(conversation));
  }

  openProfileFromNotification(dependants?: readonly number[]): Promise<void> {
    return this.chooseAndOpenProfile(this.familyIdsOf(dependants));
  }

  private async chooseAndOpenProfile(ids: number[]): Promise<void> {
    const people = await this.loadContacts(ids);
    const [first = this.account.getCurrentUser(), ...others] = people;
    const list = people.map((one) => ({ label: fullName(one), value: one.userAccountId }));
    const chosen = others.length
      ? await this.sheets.choose('chatView.whoseProfile', list)
      : first.userAccountId;
    if (chosen) {
      await this.members.open(chosen);
    }
  }

  /** A notification contains the ids of the children whom it concerns. It may also concern the reader. */
  private familyIdsOf(dependants: readonly number[] = []): number[] {
    return [...dependants, this.account.getCurrentUser().userAccountId];
  }

  /** Waits for the address book. On a new device the chats may be loaded before it. */
  private async loadContacts(ids: number[]): Promise<Contact[]> {
    await firstValueFrom(this.addressBook.full2022AddressBookReady.pipe(filter(Boolean)));
    return [...new Set(ids)].flatMap((id) => this.addressBook.getContactSync(id) ?? []);
  }

  private async askToJoin(link: string, ids: number[], messageId?: number): Promise<void> {
    const contactLabelId = Number(/^join:team.(\d+)$/.exec(link)?.[1]);
    const labels = await firstDefinedValue(this.labels.labels);
    const people = await this.loadContacts(ids);
    const label = labels.find(
      (known) => known.contactLabelId === contactLabelId && isLive(known) && isInCurrentSeason(known),
    );
    const [only, ...others] = people;
    if (!label) return this.toasts.presentToast('chatView.join.gone');
    if (!only) return;

    const isForChild = only.userAccountId !== this.account.getCurrentUser().userAccountId;
    const name = fullName(only);
    const alert = await this.alerts.create({
      header: this.language.text(`chatView.join.${label.displayTeam ? 'team' : 'group'}`, {
        name: label.name,
      }),
      message: others.length
        ? this.language.text('chatView.join.choose')
        : isForChild
          ? markup`<strong>${this.language.text('chatView.join.about')}</strong> ${name}`
          : undefined,
      inputs: others.length
        ? people.map(({ userAccountId, firstName, lastName }) => ({
            type: 'radio',
            name: `user${userAccountId}`,
            label: fullName({ firstName, lastName }),
            value: userAccountId,
          }))
        : [],
      buttons: [
        { text: 'No', role: 'cancel' },
        { text: 'Yes', role: 'yes' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: number }>();
    if (role !== 'yes') return;

    const chosen = others.length ? people.find(({ userAccountId }) => userAccountId === data?.values) : only;
    if (chosen) {
      await this.joinTeam(chosen, label, messageId);
    } else {
      await this.toasts.presentToast('chatView.join.pleaseChoose');
    }
  }

  /**
   * If the chat is about a child of the person, returns only that child. Otherwise returns all members of the family
   * who are in the chat.
   */
  private familyIdsInChat(conversation: Conversation | undefined): number[] {
    const user = this.account.getCurrentUser();
    const family = new Set([
      user.userAccountId,
      ...relativeIds(user.dependants, conversation?.addressBookId ?? 0),
    ]);
    const present = conversation?.conversationUsers.filter(
      (member) => isInConversation(member) && family.has(member.userAccountId),
    );
    const child = present?.find((member) => member.primaryUser);
    const asked = child ? [child] : (present ?? []);
    return asked.map(({ userAccountId }) => userAccountId);
  }

  private async joinTeam(member: Contact, label: ContactLabel, messageId?: number): Promise<void> {
    const club = this.account.clubService.getCurrentClub();
    await this.roles.assignRole(member, label, club, false, messageId);
  }
}
