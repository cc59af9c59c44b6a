/*
 * Collects a subject, a formatted text and files, and sends them as one email request per
 * recipient. Club documents go straight into `attachments`, while picked files stay with the
 * picker until sending uploads them and adds them to the same list. The links in the email are
 * built from that list, so uploading has to come before composing. A failed attempt keeps both the
 * uploaded files and the ids of the members already served, so that pressing send again continues
 * where it stopped. Destroying the page clears the picker's files for the shared broadcast target.
 */
import {
  afterNextRender,
  Component,
  computed,
  inject,
  Injector,
  input,
  linkedSignal,
  type OnDestroy,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { FolderFile } from '@app/club-folders/data/folder.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { RichTextComponent } from '@app/shared/components/rich-text.component';
import { UploadPreviewComponent } from '@app/shared/components/upload-progress.component';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { explainClubDocuments } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import { fullName } from '@common/members';
import { type Attachment, BROADCAST_CHAT_ID, type WrittenMail } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { AttachmentSheetService } from '../data/attachment-sheet.service';
import { toAttachment } from '../data/club-document';
import { attachmentLink, htmlToText } from '../data/mail-text';

/**
 * The picker and the attachment sheet both get this target, and `ngOnDestroy` clears the same one.
 * If they differed, files could stay behind after the page is gone.
 */
const broadcastTarget = { currentChatId: BROADCAST_CHAT_ID };
const SEND_ERROR_TOAST = 'mail-refused';

/** Writes an email from the club to members. */
@Component({
  selector: 'app-compose-email',
  imports: [
    ionic,
    ModalHeadComponent,
    DependantInEventComponent,
    RichTextComponent,
    TranslatePipe,
    UploadPreviewComponent,
  ],
  template: `
    <app-modal-head [title]="'composeEmail.title' | translate" />
    <ion-content>
      <p class="people">
        {{ 'composeEmail.to' | translate }}
        @for (person of to(); track person.userAccountId) {
          <span class="chip">{{ person.firstName }} {{ person.lastName }}</span>
        }
      </p>
      <p class="people">
        {{ 'composeEmail.from' | translate }} <app-dependant-in-event [contact]="from()" />
      </p>
      <ion-input
        labelPlacement="stacked"
        [label]="'composeEmail.subject' | translate"
        [value]="typedSubject()"
        (ionInput)="typedSubject.set($event.detail.value ?? '')"
      />
      <app-rich-text [label]="'composeEmail.body' | translate" (textChanged)="editorChanged()" />
      <app-upload-progress [broadcast]="true" [showUploadDetail]="true" />
      @if (attachments().length) {
        <ul class="card list">
          @for (attachment of attachments(); track attachment.localId; let at = $index) {
            <li>
              <ion-icon name="document-outline" aria-hidden="true" />
              <a class="clip" target="_blank" rel="noopener" [href]="attachmentLinkOf(attachment).url">{{
                attachmentLinkOf(attachment).text
              }}</a>
              <ion-button
                fill="clear"
                [attr.aria-label]="'chatView.removeFile' | translate"
                (click)="removeAttachment($event, at)"
              >
                <ion-icon slot="icon-only" name="close-outline" />
              </ion-button>
            </li>
          }
        </ul>
      }
      <input
        #files
        type="file"
        multiple
        hidden
        [accept]="acceptedFileTypes"
        (change)="fileSelected($event)"
      />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <div class="foot">
          <ion-button
            fill="clear"
            [attr.aria-label]="'composeEmail.files' | translate"
            (click)="files.click()"
          >
            <ion-icon slot="icon-only" name="attach-outline" />
          </ion-button>
          <ion-button
            fill="clear"
            [attr.aria-label]="'chatView.attach' | translate"
            (click)="openActionSheet($event, files)"
          >
            <ion-icon slot="icon-only" name="add-circle-outline" />
          </ion-button>
          <ion-button class="send" [disabled]="!isReady() || sendEmail.running()" (click)="sendEmail.run()">
            {{ 'Send' | translate }}
          </ion-button>
        </div>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .people {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-2);
    }
    li {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      padding-inline-start: var(--space-4);
    }
    li ion-icon {
      flex: none;
    }
    li a {
      flex: 1;
      color: var(--first-text);
    }
    input[hidden] {
      display: none;
    }
    .foot {
      display: flex;
      align-items: center;
    }
    .send {
      flex: 1;
    }
  `,
})
export class ComposeEmailComponent extends FormScreen<{ sent: true }> implements OnDestroy {
  private readonly injector = inject(Injector);
  private readonly labels = inject(ContactLabelService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly userActions = inject(UserActionService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly sheet = inject(AttachmentSheetService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  readonly to = input.required<Contact[]>();
  readonly from = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly subject = input('');

  /**
   * Required queries throw if they are read before the view exists, so `content` and `editor` are
   * only read in handlers and callbacks, not while the class is being constructed.
   */
  private readonly content = viewChild.required(IonContent);
  private readonly editor = viewChild.required(RichTextComponent);
  protected readonly attachmentLinkOf = attachmentLink;
  protected readonly acceptedFileTypes = 'image/*,video/*,application/pdf';
  /**
   * Starts with the subject that the opener passed in and can then be overwritten by typing. A new
   * value of the input would replace what was typed.
   */
  protected readonly typedSubject = linkedSignal(() => this.subject());
  /**
   * `isReady` is a computed value and needs a signal to react to, which the call to `getHtml()`
   * isn't treated as here. The first change in the editor sets this flag, and it stays set.
   */
  protected readonly isBodyChanged = signal(false);
  /**
   * Holds club documents and files that have already been uploaded. Files that are picked but not
   * yet uploaded are in `pickedFiles`, so a check for unsaved work has to count both.
   */
  protected readonly attachments = signal<Attachment[]>([]);
  private readonly pickedFiles = toSignal(this.picker.getChatFiles(BROADCAST_CHAT_ID), { initialValue: [] });
  protected readonly isReady = computed(() => !!this.typedSubject() && this.isBodyChanged());
  /** The members who have already got the email. After an error, the next attempt skips them. */
  private readonly mailedUserAccountIds = new Set<number>();
  /**
   * Tells a send that is still waiting for uploads that the page is gone.
   */
  private isClosed = false;

  /** Removes the files when the page is closed, so that they aren't sent with the next email. */
  ngOnDestroy(): void {
    // Set before the files are removed, so that an upload which ends later finds the flag and
    // stops before any email goes out.
    this.isClosed = true;
    this.picker.removeFilesFor(broadcastTarget);
  }

  /**
   * The subject counts as a change only if it differs from the one passed in. With a given subject
   * of "Training", an untouched page has no changes, while clearing the field is one.
   */
  protected readonly hasChanges = () =>
    !!this.editor().getHtml() ||
    this.attachments().length + this.pickedFiles().length > 0 ||
    this.typedSubject() !== this.subject();

  protected override confirmDiscard(): Promise<boolean> {
    return this.alerts.confirm(
      'sendNotifications.leave.header',
      'sendNotifications.leave.message',
      'sendNotifications.leave.yes',
    );
  }

  protected editorChanged(): void {
    this.isBodyChanged.set(true);
  }

  protected fileSelected(change: Event): void {
    // Files chosen here are only handed to the picker. They reach `attachments` when `sendEmail`
    // runs.
    this.picker.fileSelected(broadcastTarget, change);
    this.scrollToFiles();
  }

  protected async openActionSheet(tap: Event, fileInput: HTMLInputElement): Promise<void> {
    tap.stopPropagation();
    // The labels may not have arrived yet, so the sheet opens only after their first defined
    // value.
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    // Only labels with `displayTeam` count. With two of them the sheet gets a callback for club
    // documents, with one or none it gets `undefined`.
    const hasSeveralTeams = labels.filter(({ displayTeam }) => displayTeam).length > 1;
    await this.sheet.openActionSheet({
      purpose: 'Attach to Email',
      targetIds: broadcastTarget,
      broadcast: true,
      fileInput,
      currentClub: this.currentClub(),
      onClubDocument: hasSeveralTeams ? (document) => this.clubDocsCallback(document) : undefined,
    });
  }

  protected removeAttachment(tap: Event, removedIndex: number): void {
    tap.stopPropagation();
    // Removes by position and not by id. `filter` builds a new array, which the signal needs in
    // order to notice the change.
    this.attachments.update((attachments) => attachments.filter((_, index) => index !== removedIndex));
  }

  /**
   * The order matters: upload, add the files to `attachments`, compose, send, then close.
   * Composing reads `attachments`, so doing it earlier would leave the new files out of the links.
   * The page closes with a result only after the loop over all recipients has finished.
   */
  protected readonly sendEmail = new Task(async () => {
    if (!this.isReady()) return;

    // Takes away the error of an earlier attempt, so that it isn't still shown while this one
    // runs.
    void this.toasts.dismiss(SEND_ERROR_TOAST);
    try {
      const uploadedFiles = await this.picker.broadcastMessageAttachmentChecker();
      // The page may have been destroyed during the upload. Nothing has been sent at this point,
      // so stopping here is still possible without leaving some members with the email and others
      // without it.
      if (this.isClosed) return;

      // Keeps the uploaded files, so that they don't have to be uploaded again if sending fails.
      this.attachments.update((attachments) => [...attachments, ...uploadedFiles]);
      await this.sendEmails(this.composeMail());
      this.userActions.recordOnce('hasUsedBrivelMail');
      await this.close({ sent: true });
    } catch (error) {
      // Only errors with a message meant for people become a toast, and the page then stays open
      // for another attempt. Everything else is thrown on to whoever runs the task.
      if (!(error instanceof UserFacingError)) throw error;
      void this.toasts.presentError(SEND_ERROR_TOAST, error.message, 'composeEmail.notSent');
    }
  });

  private composeMail(): WrittenMail['dataMap'] {
    // Read once, so that the HTML and the plain text of the email come from the same state of the
    // editor.
    const html = this.editor().getHtml();
    return {
      subject: this.typedSubject(),
      html,
      text: htmlToText(html),
      links: this.attachments().map(attachmentLink),
    };
  }

  /**
   * Blocks the page while the emails are sent. Otherwise the person could close the page, and would be asked whether to
   * discard the email.
   */
  private async sendEmails(mailContent: WrittenMail['dataMap']): Promise<void> {
    // Kept outside the callback so that the `catch` block can wait for the same promise. The cast
    // stops TypeScript from narrowing the variable to `undefined`, since it doesn't follow the
    // assignment inside `startSending`.
    let sending = undefined as Promise<void> | undefined;
    const startSending = () => {
      sending = this.sendRemainingEmails(mailContent);
      return sending;
    };
    try {
      await this.loader.withLoader(startSending);
    } catch (error) {
      // Waiting only makes sense if sending has begun. A time-out without a promise is thrown on,
      // as is any other error. If the sending itself failed with a `TimeOutError`, awaiting the
      // promise below throws that error again, so it isn't lost.
      const isStillSending = error instanceof TimeOutError && !!sending;
      if (!isStillSending) throw error;
      // The loading indicator has a time limit, but the emails may still be sent after it. So this waits for them,
      // because a second attempt would send them twice.
      await sending;
    }
  }

  private async sendRemainingEmails(mailContent: WrittenMail['dataMap']): Promise<void> {
    // Sends one request after the other, so an error stops the loop at a known place. With the
    // recipients 1, 2 and 3 and an error at 2, only 1 is remembered. The next attempt skips 1 and
    // goes on with 2, using the content as it is composed then.
    for (const { userAccountId, firstName, lastName, email } of this.to()) {
      // This also skips a member who is listed twice in `to`.
      if (this.mailedUserAccountIds.has(userAccountId)) continue;

      const mail = {
        templateId: Environment.mailTemplate,
        name: fullName({ firstName, lastName }),
        email,
        targetUserAccountId: userAccountId,
        dataMap: mailContent,
      };
      await this.socket.request('cmSmartEmail', mail, { club: this.currentClub().club });
      // Added only after the request has succeeded. Adding the id earlier would make the next
      // attempt leave out a member whose request failed.
      this.mailedUserAccountIds.add(userAccountId);
    }
  }

  /** Scrolls down to the files, which are below the text. */
  private scrollToFiles(): void {
    // The new row isn't in the page yet when this is called, so scrolling at once would stop above
    // it. The injector has to be passed because this runs from event handlers, outside an
    // injection context. The scrolling takes 200 ms.
    afterNextRender(() => void this.content().scrollToBottom(200), { injector: this.injector });
  }

  private clubDocsCallback(document: FolderFile | 'explain'): void {
    // The callback gets either a document or the word `explain`. The latter opens an explanation
    // and attaches nothing.
    if (document === 'explain') {
      const inputs = { currentClub: this.currentClub() };
      void this.modals.open(explainClubDocuments, inputs, { backdropDismiss: false });
      return;
    }
    // Unlike picked files, a club document needs no upload here and is listed right away.
    this.attachments.update((attachments) => [...attachments, toAttachment(document)]);
    this.scrollToFiles();
  }
}
