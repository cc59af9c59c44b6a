import { Component, inject, input, type OnInit, signal, type WritableSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { mailPreview } from '@app/chats/chats.screens';
import { MembersService } from '@app/contacts/data/members.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Sends an email to the selected members: an invitation to the app, or the question whether they stay for the season.
 */
@Component({
  selector: 'app-invite-email',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button fill="clear" [attr.aria-label]="'Cancel' | translate" (click)="onCancel()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title>
          <h1>{{ textKey('title') | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <p class="soft">{{ textKey('explain') | translate }}</p>
      <ion-input
        labelPlacement="stacked"
        [label]="'inviteEmail.subject' | translate"
        [value]="emailSubject()"
        (ionInput)="changeText(emailSubject, $event.detail.value)"
      />
      <ion-textarea
        labelPlacement="stacked"
        [autoGrow]="true"
        [rows]="4"
        [label]="'inviteEmail.first' | translate"
        [value]="stParagraph()"
        (ionInput)="changeText(stParagraph, $event.detail.value)"
      />
      <ion-textarea
        labelPlacement="stacked"
        [autoGrow]="true"
        [rows]="4"
        [label]="textKey('second') | translate"
        [value]="ndParagraph()"
        (ionInput)="changeText(ndParagraph, $event.detail.value)"
      />
      <section class="card">
        <p>
          <b>{{ 'inviteEmail.to' | translate: { count: selectedUsers().length } }}</b>
        </p>
        <p class="soft">{{ textKey('unique') | translate }}</p>
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <div class="foot">
          <ion-button fill="outline" [disabled]="preview.running()" (click)="preview.run()">{{
            'inviteEmail.preview' | translate
          }}</ion-button>
          <ion-button [disabled]="!isComplete() || sendEmail.running()" (click)="sendEmail.run()">{{
            'inviteEmail.send' | translate
          }}</ion-button>
          @if (sendEmail.error(); as error) {
            <p role="alert">{{ error }}</p>
          }
          <p class="soft">{{ 'inviteEmail.test' | translate }}</p>
        </div>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    section {
      display: grid;
      gap: var(--space-2);
    }
    .foot {
      display: grid;
      grid-template-columns: 1fr 1fr;
      gap: var(--space-2) var(--space-3);
    }
    .foot p {
      grid-column: 1 / -1;
    }
    .foot .soft {
      font: var(--text-note);
    }
  `,
})
export class InviteEmailComponent implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly members = inject(MembersService);
  private readonly modals = inject(ModalService);
  private readonly stack = inject(IonNav, { optional: true });
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  readonly isSeasonOptIn = input(false);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  /** Called when the page is closed, so that the table can clear its selection. */
  readonly callBack = input<() => unknown>();

  /** The members who are selected in the table. */
  protected readonly selectedUsers = toSignal(inject(ClubProductsService).getSelectedUsers(), {
    initialValue: [],
  });
  protected readonly emailSubject = signal('');
  protected readonly stParagraph = signal('');
  protected readonly ndParagraph = signal('');
  private hasChangedText = false;

  protected readonly preview = new Task(async () => {
    const [firstMember] = this.selectedUsers();
    const html = await this.members.createInvitationPreview(
      this.currentClub().title ?? '',
      firstMember?.firstName ?? this.currentUser().firstName,
      {
        first: this.stParagraph(),
        second: this.ndParagraph(),
        action: this.language.text(this.textKey('action')),
      },
    );
    if (html) {
      await this.modals.open(mailPreview, { subject: this.emailSubject(), html });
    }
  });

  /** Sends the email. If no members are selected, the person gets it as a test. */
  protected readonly sendEmail = new Task(async () => {
    const userAccountIds = this.selectedUsers().map(({ userAccountId }) => userAccountId);
    const isTest = !userAccountIds.length;
    if (!isTest) {
      const question = this.language.text('inviteEmail.question', { count: userAccountIds.length });
      const isSure = await this.alerts.confirm(this.textKey('title'), question, 'inviteEmail.send');
      if (!isSure) return;
    }

    const paragraphs = [this.stParagraph(), this.ndParagraph()].map((text) => text.trim()).filter(Boolean);
    const email = {
      isSeasonOptIn: this.isSeasonOptIn(),
      userAccountIds,
      subject: this.emailSubject().trim(),
      paragraphs,
    };
    const { sent } = await this.socket.request('inviteEmails', email, { club: this.currentClub().club });
    if (isTest) {
      void this.toasts.presentToast('inviteEmail.testSent');
      return;
    }

    this.showResult(sent, userAccountIds.length - sent);
    await this.closePage();
  });

  /**
   * People who have never opened the club can only get an invitation, so some of the selected members may be left out.
   */
  private showResult(sentCount: number, unsentCount: number): void {
    let resultKey = 'inviteEmail.sent';
    if (unsentCount) {
      resultKey = this.isSeasonOptIn() ? 'inviteEmail.optIn.sentSome' : 'inviteEmail.sentSome';
    }
    const result = this.language.text(resultKey, { count: sentCount, left: unsentCount });
    void this.toasts.presentToast(result);
  }

  constructor() {
    inject(RightPaneService).confirmBeforeReplacing(() => this.onCancel());
  }

  ngOnInit(): void {
    const club = this.currentClub().title ?? '';
    const defaultText = (name: string) => this.language.text(this.textKey(name), { club });
    this.emailSubject.set(defaultText('beginSubject'));
    this.stParagraph.set(defaultText('beginFirst'));
    this.ndParagraph.set(defaultText('beginSecond'));
  }

  protected isComplete(): boolean {
    const hasSubject = !!this.emailSubject().trim();
    const hasText = !!this.stParagraph().trim() || !!this.ndParagraph().trim();
    return hasSubject && hasText;
  }

  protected textKey(name: string): string {
    return `inviteEmail.${this.isSeasonOptIn() ? 'optIn' : 'invite'}.${name}`;
  }

  protected changeText(field: WritableSignal<string>, text: string | null | undefined): void {
    field.set(text ?? '');
    this.hasChangedText = true;
  }

  /** Closes the page. If there is unsent text, it asks for confirmation first. */
  protected async onCancel(): Promise<void> {
    if (this.hasChangedText) {
      const isSure = await this.alerts.confirm(
        'sendNotifications.leave.header',
        'sendNotifications.leave.message',
        'sendNotifications.leave.yes',
      );
      if (!isSure) return;
    }
    await this.closePage();
  }

  private async closePage(): Promise<void> {
    await this.stack?.popToRoot();
    const notifyTable = this.callBack();
    notifyTable?.();
  }
}
