import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { reachable } from '@app/contacts/data/member-picker';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ClubService, noClub } from '@app/session/data/club.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { IsVoucherAdminService } from '@app/shared/data/is-voucher-admin.service';
import { ModalScreen } from '@app/shared/modal.service';
import { isLive } from '@common/members';
import { ChatType, type ConversationMessage } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { IonBadge } from '@ionic/angular/ion-badge';
import { IonButton } from '@ionic/angular/ion-button';
import { IonCheckbox } from '@ionic/angular/ion-checkbox';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonPopover } from '@ionic/angular/ion-popover';
import { IonSearchbar } from '@ionic/angular/ion-searchbar';
import { IonSegment } from '@ionic/angular/ion-segment';
import { IonSegmentButton } from '@ionic/angular/ion-segment-button';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { closeOutline, filterOutline, paperPlane } from 'ionicons/icons';
import { ChatIconComponent } from '../components/chat-icon.component';
import { ForwardMessagePreviewComponent } from '../components/forward-message-preview.component';
import { isOwnBroadcast, listed } from '../data/chat-list';
import { ChatService } from '../data/chat.service';
import { ForwardService } from '../data/forward.service';
import {
  chatRecipient,
  isChat,
  isLabel,
  isPerson,
  keyOfRecipient,
  personRecipient,
  type Recipient,
} from '../data/recipients';

type GroupType = 'recents' | 'people' | 'teams';
type Role = 'Captain' | 'Manager' | 'Admin';

const SENT_SHOWS = 2000;

/** Chooses people, teams and chats, and sends them a message. */
@Component({
  selector: 'app-forward-message-page',
  imports: [
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ChatIconComponent,
    ContactLabelIconComponent,
    ForwardMessagePreviewComponent,
    IonBadge,
    IonButton,
    IonCheckbox,
    IonContent,
    IonFooter,
    IonIcon,
    IonItem,
    IonLabel,
    IonPopover,
    IonSearchbar,
    IonSegment,
    IonSegmentButton,
    IonToolbar,
    TranslatePipe,
    UserImageComponent,
    VimblyHeaderComponent,
  ],
  templateUrl: './forward-message.page.html',
  styleUrl: './forward-message.page.css',
})
export class ForwardMessagePage extends ModalScreen<{ messageRecipients: Recipient[] }> {
  private readonly administrators = inject(IsVoucherAdminService);
  private readonly alerts = inject(AlertsService);
  private readonly chats = inject(ChatService);
  private readonly forwarding = inject(ForwardService);
  private readonly labelService = inject(ContactLabelService);
  private readonly loader = inject(LoaderService);
  private readonly teams = inject(ChooseTeamService);
  private readonly utils = inject(ContactUtilsService);

  readonly forwardMessage = input.required<ConversationMessage>();
  readonly fromShare = input(false);

  private readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly book = toSignal(inject(AddressBookService).viewAddressBook);
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly conversations = toSignal(this.chats.getViewConversations());
  protected readonly isAdministrator = computed(() => this.administrators.isVoucherAdmin(this.user()));

  protected readonly groupTypes: GroupType[] = ['recents', 'people', 'teams'];
  protected readonly groupType = signal<GroupType>('recents');
  protected readonly typed = signal('');
  protected readonly recipients = signal<readonly Recipient[]>([]);
  /** Leaves the text out and sends only the files. */
  protected readonly clearedMessage = signal(false);
  protected readonly sending = signal(false);

  protected readonly roles: Role[] = ['Captain', 'Manager', 'Admin'];
  protected readonly filters = signal<ReadonlySet<Role>>(new Set());
  protected readonly marked = linkedSignal(() => this.filters());
  protected readonly filterFrom = signal<Event | undefined>(undefined);

  private readonly contacts = computed(() => {
    const contacts = this.book();
    const labels = this.labels();
    if (!contacts || !labels) return [];
    const user = this.user();
    const found = reachable(contacts, {
      ...{ action: 'newChat', user, labels, club: this.club(), excluded: new Set<number>() },
      administrator: this.isAdministrator(),
      manages: (id) => this.labelService.isContactLabelManager(user.addressLabels, [id], user),
    });
    return this.utils.sortContacts(this.utils.calcAllTeams(found, labels, this.club().addressBookId));
  });
  protected readonly people = computed(() => {
    const filters = this.filters();
    const found = this.contacts().filter(
      (contact) => !filters.size || [...filters].some((role) => hasRole(contact, role)),
    );
    return found.filter(({ firstName, lastName }) => this.isWanted(`${firstName} ${lastName}`));
  });
  protected readonly recentChats = computed(() =>
    listed(this.conversations() ?? []).filter(
      (chat) =>
        chat.conversationId !== this.forwardMessage().conversationId &&
        chat.chatType !== ChatType.SUPPORT &&
        !chat.broadcast &&
        !isOwnBroadcast(chat) &&
        this.isWanted(chat.title),
    ),
  );
  private readonly offered = resource({
    params: () => (this.labels() && this.user().userAccountId > 0 ? this.user() : undefined),
    loader: ({ params }) =>
      this.teams.chooseTeam(params, this.isAdministrator() ? 'broadcast' : 'forwardMessage'),
  });
  protected readonly myTeams = computed(() =>
    (this.offered.value() ?? []).filter(({ name }) => this.isWanted(name)),
  );
  protected readonly chosen = computed(() => new Set(this.recipients().map(keyOfRecipient)));
  /** Whom the chosen teams and chats reach as well. */
  private readonly covered = computed(() => {
    const recipients = this.recipients();
    return {
      labels: new Set(recipients.filter(isLabel).map(({ contactLabelId }) => contactLabelId)),
      people: new Set(
        recipients.filter(isChat).flatMap(({ sendTo }) => sendTo.map((user) => user.userAccountId)),
      ),
    };
  });
  protected readonly toggleAllChecked = computed(
    () => this.people().length > 0 && this.people().every((person) => this.isChecked(person)),
  );

  constructor() {
    super();
    addIcons({ closeOutline, filterOutline, paperPlane });
  }

  protected readonly byId = (_: number, { userAccountId }: Contact) => userAccountId;
  protected readonly nameOf = (recipient: Recipient) =>
    isChat(recipient) ? recipient.title : isLabel(recipient) ? recipient.name : recipient.firstName;
  protected readonly keyOf = keyOfRecipient;
  protected readonly chatOf = (chat: Parameters<typeof chatRecipient>[0]) =>
    chatRecipient(chat, this.user().userAccountId);
  protected readonly personOf = personRecipient;

  protected isChecked({ userAccountId, addressLabels }: Contact): boolean {
    const { labels, people } = this.covered();
    return (
      this.chosen().has(`person ${userAccountId}`) ||
      people.has(userAccountId) ||
      addressLabels.some((place) => isLive(place) && labels.has(place.contactLabelId))
    );
  }

  protected async checkChecked(recipient: Recipient): Promise<void> {
    if (this.chosen().has(keyOfRecipient(recipient))) return this.remove(recipient);
    this.recipients.update((recipients) => [...recipients, recipient]);
    if (isLabel(recipient)) await this.offerSubGroups(recipient);
  }

  protected remove(recipient: Recipient): void {
    const key = keyOfRecipient(recipient);
    this.recipients.update((recipients) => recipients.filter((other) => keyOfRecipient(other) !== key));
  }

  protected toggleAll(): void {
    const shown = new Set(this.people().map(({ userAccountId }) => userAccountId));
    const others = this.recipients().filter(
      (recipient) => !isPerson(recipient) || !shown.has(recipient.userAccountId),
    );
    this.recipients.set(
      this.toggleAllChecked() ? others : [...others, ...this.people().map(personRecipient)],
    );
  }

  protected flip(role: Role): void {
    const marked = new Set(this.marked());
    if (!marked.delete(role)) marked.add(role);
    this.marked.set(marked);
  }

  protected apply(): void {
    this.filters.set(this.marked());
    this.filterFrom.set(undefined);
  }

  protected async forwardMessageSend(): Promise<void> {
    if (this.sending() || !this.recipients().length) return;
    this.sending.set(true);
    try {
      const recipients = [...this.recipients()];
      if (!(await this.forwarding.forwardIt(recipients, this.copy()))) return;
      await this.close({ messageRecipients: recipients });
      void this.loader.withLoader(() => new Promise((later) => setTimeout(later, SENT_SHOWS)), 10_000, {
        spinner: null,
        translucent: true,
        message: markup`<ion-icon name="paper-plane"></ion-icon>`,
      });
    } finally {
      this.sending.set(false);
    }
  }

  /** The files are on the server already. */
  private copy(): ConversationMessage {
    const { message, attachments } = this.forwardMessage();
    const made = this.chats.newMessage(this.clearedMessage() ? '' : message);
    return {
      ...made,
      attachments: attachments.map(({ contentType, contentId }, at) => ({
        ...{ contentType, contentId },
        ...{ attachmentLocalId: made.sentLocal + at, localId: made.sentLocal + at },
      })),
    };
  }

  /** One yes takes in all that is below. */
  private async offerSubGroups({ contactLabelId }: ContactLabel): Promise<void> {
    const below = this.labelService.findSubLabels(contactLabelId).filter(isLive);
    if (!below.length) return;
    const alert = await this.alerts.create({
      header: 'recipients.subGroups',
      message: 'recipients.subGroupsExplain',
      buttons: [
        { text: 'recipients.no', role: 'cancel' },
        { text: 'recipients.yes', role: 'yes' },
      ],
    });
    await alert.present();
    if ((await alert.onDidDismiss()).role !== 'yes') return;
    const added = below.filter((label) => !this.chosen().has(keyOfRecipient(label)));
    this.recipients.update((recipients) => [...recipients, ...added]);
  }

  private isWanted(name: string): boolean {
    const words = this.typed().toLowerCase().split(/\s+/);
    return words.every((word) => name.toLowerCase().includes(word));
  }
}

function hasRole({ voucherAdministrator, addressLabels }: Contact, role: Role): boolean {
  if (role === 'Admin') return !!voucherAdministrator;
  return addressLabels.some(
    (place) =>
      isLive(place) && (role === 'Manager' ? place.clubRole.isManager : place.clubRole.name === 'Captain'),
  );
}
