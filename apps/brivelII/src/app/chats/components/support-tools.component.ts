import { Component, computed, inject, input, model, resource, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MemberAdminService } from '@app/member/data/member-admin.service';
import { contactDetail } from '@app/member/member.screens';
import { CardRegistersService } from '@app/payments/checkout/data/card-registers.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import type { Conversation } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { cardSetups } from '../chats.screens';

/** Tools for support staff beside an open chat: the member's profile, and ways to help them. */
@Component({
  selector: 'app-support-tools',
  imports: [ionic, TranslatePipe],
  template: `
    <header>
      <ion-button
        fill="clear"
        [attr.aria-label]="'supportTools.' + (chatProfileOpen() ? 'close' : 'open') | translate"
        [attr.aria-expanded]="chatProfileOpen()"
        (click)="chatProfileOpen.set(!chatProfileOpen())"
      >
        <ion-icon slot="icon-only" [name]="chatProfileOpen() ? 'chevron-forward' : 'chevron-back'" />
      </ion-button>
      @if (chatProfileOpen()) {
        <ion-button fill="clear" (click)="toolsMenuEvent.set($event)">
          <ion-icon slot="start" name="construct-outline" />
          {{ 'supportTools.title' | translate }}
        </ion-button>
      }
    </header>
    @if (chatProfileOpen() && profilePage.value(); as root) {
      @for (contactId of memberId() ? [memberId()] : []; track contactId) {
        <ion-nav [root]="root" [rootParams]="{ contactId }" />
      }
    }
    <ion-popover
      [isOpen]="!!toolsMenuEvent()"
      [event]="toolsMenuEvent()"
      (didDismiss)="toolsMenuEvent.set(undefined)"
    >
      <ng-template>
        <ion-list>
          <ion-item button [detail]="false" (click)="toolsMenuEvent.set(undefined); showCardSetups()">
            <ion-icon slot="start" name="card-outline" />
            <ion-label>{{ 'supportTools.cards' | translate }}</ion-label>
          </ion-item>
          <ion-item button [detail]="false" (click)="toolsMenuEvent.set(undefined); copyLoginLink()">
            <ion-icon slot="start" name="link-outline" />
            <ion-label>{{ 'supportTools.link' | translate }}</ion-label>
          </ion-item>
        </ion-list>
      </ng-template>
    </ion-popover>
  `,
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      border-inline-start: 1px solid var(--line);
      background: var(--page);
    }
    header {
      display: flex;
      justify-content: space-between;
      padding: var(--space-2);
    }
    ion-nav {
      position: relative;
      flex: 1;
    }
  `,
  host: { '[style.flex]': "chatProfileOpen() ? '0 0 360px' : '0 0 auto'" },
})
export class SupportToolsComponent {
  private readonly alerts = inject(AlertsService);
  private readonly administration = inject(MemberAdminService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cards = inject(CardRegistersService);
  private readonly clipboard = inject(ClipboardService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly ownId = inject(UserAccountService).getCurrentUser().userAccountId;

  readonly conversation = input<Conversation>();
  readonly chatProfileOpen = model(true);

  protected readonly toolsMenuEvent = signal<Event | undefined>(undefined);
  protected readonly memberId = computed(() => {
    const members = this.conversation()?.conversationUsers;
    const otherMember = members?.find(({ userAccountId }) => userAccountId !== this.ownId);
    return otherMember?.userAccountId;
  });
  protected readonly profilePage = resource({ loader: contactDetail });

  /** Shows the latest attempts of the member to save a card. The support can also enter the id of another member. */
  protected async showCardSetups(): Promise<void> {
    if (!this.conversation()) {
      await this.toasts.presentToast('supportTools.noMatch');
      return;
    }
    const memberId = this.memberId();
    if (!memberId) return;

    const field = { type: 'number', placeholder: 'supportTools.accountId', value: memberId } as const;
    const typedId = await this.alerts.prompt(
      'supportTools.checkCards',
      undefined,
      field,
      'supportTools.test',
    );
    if (typedId === undefined) return;

    const requestedId = Number(typedId);
    const result = await this.loader.withLoader(() => this.cards.userCardRegisters(requestedId));
    if (result) {
      await this.modals.open(cardSetups, { result });
    } else {
      void this.alerts.showMessage('supportTools.noCards', 'supportTools.noCardsText');
    }
  }

  /** Copies a link that signs a browser in as the member. */
  protected async copyLoginLink(): Promise<void> {
    const memberId = this.memberId();
    if (!memberId || !this.addressBook.getContactSync(memberId)) return;

    const loginLink = await this.administration.createLoginLink(memberId);
    if (!loginLink) return;

    await this.clipboard.write({ string: loginLink });
    await this.toasts.presentToast('supportTools.copied');
  }
}
