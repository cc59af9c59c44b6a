/*
 * Lets a person write a newsfeed post with text, photos and videos, keeps it as a draft and sends
 * it. ngOnInit decides whether the post is specific (it has an event, a contact label, a prefilled
 * text or a prefilled photo) or the club's general one, and that choice determines where files and
 * drafts are stored. The text lives in its own signal and is merged into the post only when it is
 * saved or sent. Sending can outlast the component, so uploadAndSend and ngOnDestroy coordinate
 * through isClosed, isReadyToSend and the running state of the task, which decide who deletes the
 * draft and who restores it.
 */
import { Component, computed, inject, input, type OnDestroy, type OnInit, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AttachmentSheetService } from '@app/chats/data/attachment-sheet.service';
import { mustDiscardDrafts } from '@app/platform/data/unsaved-changes';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UploadPreviewComponent } from '@app/shared/components/upload-progress.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import { dataUrlToFile } from '@app/shared/data/files/file-handling.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { ContactLabel } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { PostCaptionComponent } from '../components/post-caption.component';
import { PostEventFixtureComponent } from '../components/post-event-fixture.component';
import { isValidId } from '../data/newsfeed-posts';
import { NewsfeedService } from '../data/newsfeed.service';
import { PostDraftsService } from '../data/post-drafts.service';

/**
 * The two host listeners save the draft because a phone can discard a hidden page without Angular
 * ever calling ngOnDestroy. The post button stays disabled while lostPhotoCount isn't 0, so a post
 * can't go out without its photos until the person adds a file or agrees to leave them out.
 */
@Component({
  selector: 'app-new-post',
  imports: [
    ionic,
    ModalHeadComponent,
    PostCaptionComponent,
    PostEventFixtureComponent,
    TranslatePipe,
    UploadPreviewComponent,
    UserImageComponent,
  ],
  template: `
    <app-modal-head [title]="'home.newPost.heading' | translate" />
    <ion-content>
      @if (post(); as post) {
        <div class="writing">
          <app-user-image [contact]="currentUser()" aria-hidden="true" />
          @if (isEditable()) {
            <ion-textarea
              rows="3"
              autoGrow
              spellcheck
              autofocus
              [attr.aria-label]="'home.newPost.placeholder' | translate"
              [placeholder]="'home.newPost.placeholder' | translate"
              [value]="caption()"
              (ionInput)="caption.set($event.detail.value ?? '')"
            />
          } @else {
            <app-post-caption [text]="caption()" [showFull]="true" />
          }
        </div>
        @if (hasFixture()) {
          <app-post-event-fixture
            inEditor
            [currentUser]="currentUser()"
            [eventFixtureId]="post.eventFixtureId"
            [currentClub]="currentClub()"
          />
        }
        @if (uploadedFileCount(); as count) {
          <p class="soft uploaded">
            {{ 'home.newPost.uploaded' | translate: { count } }}
            <ion-button
              fill="clear"
              size="small"
              [disabled]="posting.running()"
              (click)="removeUploadedFiles()"
            >
              {{ 'home.newPost.leaveOut' | translate: { count } }}
            </ion-button>
          </p>
        }
        @if (lostPhotoCount(); as count) {
          <p class="uploaded" role="status">
            {{ 'home.newPost.photosLost' | translate: { count } }}
            <ion-button fill="clear" size="small" (click)="lostPhotoCount.set(0)">
              {{ 'home.newPost.leaveOut' | translate: { count } }}
            </ion-button>
          </p>
        }
        <app-upload-progress
          [showUploadDetail]="true"
          [currentClubName]="attachmentIds().currentClubName"
          (probableResize)="updateAttachmentCount($event)"
        />
        @if (posting.running() && isOffline()) {
          <p class="card" role="status">{{ 'home.newPost.waits' | translate }}</p>
        }
        @if (postPermissions(); as level) {
          <p class="soft">
            {{ 'home.newPost.postingRestricted' | translate }}:
            {{ 'newsfeedSettings.postPermission.level' + level | translate }}
          </p>
        }
      }
    </ion-content>
    <ion-footer>
      <input
        #filesSelect
        type="file"
        multiple
        hidden
        accept="video/*, image/*"
        (change)="fileSelected($event)"
      />
      @if (allowPhotoAdd() ?? true) {
        @for (kind of ['video', 'photo']; track kind) {
          <ion-button
            fill="clear"
            [disabled]="posting.running()"
            [attr.aria-label]="'home.newPost.' + kind | translate"
            (click)="openActionSheet($event, filesSelect)"
          >
            <ion-icon slot="icon-only" [name]="kind === 'video' ? 'videocam-outline' : 'camera-outline'" />
          </ion-button>
        }
      }
      <ion-button
        class="post"
        [disabled]="isEmpty() || !!lostPhotoCount() || posting.running()"
        (click)="posting.run()"
      >
        @if (posting.running()) {
          <ion-spinner [attr.aria-label]="'Loading...' | translate" />
        } @else {
          {{ 'home.newPost.postButton' | translate }}
        }
      </ion-button>
    </ion-footer>
  `,
  host: { '(window:pagehide)': 'saveDraft()', '(document:visibilitychange)': 'saveDraft()' },
  styles: `
    .writing {
      display: grid;
      grid-template-columns: auto minmax(0, 1fr);
      gap: var(--space-3);
    }
    .uploaded {
      display: flex;
      align-items: center;
    }
    .uploaded ion-button {
      flex: none;
    }
    ion-footer {
      display: flex;
      align-items: center;
      padding: var(--space-2) var(--space-4) calc(var(--ion-safe-area-bottom, 0px) + var(--space-2));
      background: var(--card);
      box-shadow: 0 -1px var(--line);
    }
    .post {
      margin-inline-start: auto;
    }
  `,
})
export class NewPostComponent extends FormScreen<void> implements OnInit, OnDestroy {
  private readonly account = inject(UserAccountService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly drafts = inject(PostDraftsService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly connectionState = toSignal(inject(WebsocketService).socketConnected);
  private readonly sheet = inject(AttachmentSheetService);

  readonly prefilledText = input<string>();
  /** Whether the text can be edited. By default, this is possible until the post is sent. */
  readonly allowTextEdit = input<boolean>();
  /**
   * Only an explicit false hides the photo and video buttons; if the input isn't set, they are
   * shown.
   */
  readonly allowPhotoAdd = input<boolean>();
  /**
   * Besides linking the post to the event, this ID selects the draft that is loaded and saved.
   * Specific posts without it have no stored draft.
   */
  readonly postEventFixtureId = input<number>();
  readonly postContactLabel = input<ContactLabel>();
  /**
   * A photo as a data URL. ngOnInit turns it into a file and selects it, as if the person had
   * picked it.
   */
  readonly dataUrl = input<string>();

  /**
   * With requireSync, Angular throws an error if the observable has no value at once. In return,
   * the signal is never undefined because of a late first value.
   */
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  /**
   * Undefined until ngOnInit has run, and the content area stays empty until then. The captions in
   * its items can be outdated; writtenPost puts the current text in.
   */
  protected readonly post = signal<NewsfeedPost | undefined>(undefined);
  protected readonly caption = signal('');
  protected readonly attachmentCount = signal(0);
  /**
   * 0 means that no hint is shown. With a level of 2, for example, the template shows the text
   * "newsfeedSettings.postPermission.level2".
   */
  protected readonly postPermissions = computed(
    () => this.currentClub().newsfeedSettings?.postPermission ?? 0,
  );
  protected readonly hasFixture = computed(() => isValidId(this.post()?.eventFixtureId));
  /** The number of files that were uploaded before the server refused the post. */
  protected readonly uploadedFileCount = computed(
    () => this.post()?.postItems.filter(({ customPracticeId }) => isValidId(customPracticeId)).length ?? 0,
  );
  /** The number of photos that were lost when the page was reloaded. */
  protected readonly lostPhotoCount = signal(0);
  /**
   * Any state other than "isOpenWs" counts as offline, including undefined before the first state
   * arrives. The template uses this only while a post is being sent.
   */
  protected readonly isOffline = computed(() => this.connectionState() !== 'isOpenWs');
  /**
   * If allowTextEdit is set, it decides alone, even while the post is being sent. The task is
   * declared further down, which works because a computed signal runs only when it is first read.
   */
  protected readonly isEditable = computed(() => this.allowTextEdit() ?? !this.posting.running());
  /**
   * An event alone is enough for a post. A text that consists only of spaces isn't.
   */
  protected readonly isEmpty = computed(
    () =>
      !this.caption().trim() && !this.attachmentCount() && !this.uploadedFileCount() && !this.hasFixture(),
  );
  /**
   * The sum is calculated before the "||". Two selected and one uploaded file give 3, whatever was
   * lost. If the sum is 0, the lost photos count, so saving the draft again doesn't forget that
   * they are missing.
   */
  private readonly photoCount = computed(
    () => this.attachmentCount() + this.uploadedFileCount() || this.lostPhotoCount(),
  );
  /**
   * True if the post is about something specific, such as an event. Then it isn't saved as the club's general draft.
   */
  private isSpecificPost = false;
  /**
   * It is new for each editor, so files stored under it can't be found by an editor that is opened
   * later.
   */
  private readonly specificPostKey = crypto.randomUUID();
  /** Whether closing the page would lose something. General posts are saved as a draft, so they don't count. */
  protected readonly hasChanges = () => {
    // The prefilled photo doesn't count as a change: with it, one attached file gives 1 > 1, which
    // is false, and a second one gives 2 > 1. While the post is being sent, nothing counts as
    // lost, since sending continues after closing.
    const isTextChanged = this.caption().trim() !== (this.prefilledText() ?? '').trim();
    const prefilledPhotoCount = this.dataUrl() ? 1 : 0;
    const hasNewPhotos = this.attachmentCount() > prefilledPhotoCount;
    return this.isSpecificPost && !this.posting.running() && (isTextChanged || hasNewPhotos);
  };
  /** True once the files are uploaded. From then on the post is sent automatically, even after a restart. */
  private isReadyToSend = false;
  /**
   * Tells uploadAndSend, which may still be waiting for the server, that it has to clean up or
   * save the draft itself.
   */
  private isClosed = false;

  protected readonly posting = new Task(() => this.uploadAndSend());

  ngOnInit(): void {
    const eventFixtureId = this.postEventFixtureId();
    const team = this.postContactLabel();
    // This has to come first. The inputs aren't set before ngOnInit, and attachmentIds,
    // deleteDraft and the loading of the draft all depend on this field.
    this.isSpecificPost = !!(eventFixtureId || team || this.prefilledText() || this.dataUrl());
    const { userAccountId } = this.currentUser();
    const initialPost = this.isSpecificPost
      ? this.drafts.emptyPost(userAccountId)
      : this.newsfeed.getSavedPost(userAccountId);
    // A prefilled text wins over a saved draft, even if it is an empty string, because "??" only
    // skips null and undefined.
    this.caption.set(this.prefilledText() ?? this.draftText(initialPost));
    this.post.set({
      ...initialPost,
      eventFixtureId: eventFixtureId ?? initialPost.eventFixtureId,
      contactLabelId: team?.contactLabelId ?? initialPost.contactLabelId,
    });
    this.addPrefilledPhoto();
    // Only general posts and posts about an event have a stored draft, so only they can have lost
    // photos.
    const hasDraft = !this.isSpecificPost || !!eventFixtureId;
    if (hasDraft) {
      void this.countLostPhotos();
    }
  }

  ngOnDestroy(): void {
    this.isClosed = true;
    const isSending = this.posting.running();
    if (isSending) {
      // The files must stay, because the upload still needs them. If the server refuses the post
      // later, saveRefusedPost stores a draft again.
      this.deleteDraft();
    } else if (this.isSpecificPost) {
      // Nobody can reach these files after closing, since their random key disappears with this
      // component.
      this.picker.removeFilesFor(this.attachmentIds());
      this.deleteDraft();
    } else {
      this.newsfeed.setSavedPost(this.writtenPost(), { photoCount: this.photoCount() });
    }
  }

  private draftText(initialPost: NewsfeedPost): string {
    const eventDraftKey = this.eventDraftKey();
    const eventDraft = eventDraftKey
      ? this.drafts.draftText(eventDraftKey, this.currentUser().userAccountId)
      : '';
    // An empty event draft falls through to the caption of the first item, and a post without
    // items gives an empty text.
    return eventDraft || initialPost.postItems[0]?.caption || '';
  }

  private addPrefilledPhoto(): void {
    const dataUrl = this.dataUrl();
    if (dataUrl) {
      this.picker.fileSelected(this.attachmentIds(), [dataUrlToFile(dataUrl)]);
    }
  }

  /** The photos of a draft are only in the page's memory. If the page was reloaded, they have to be added again. */
  private async countLostPhotos(): Promise<void> {
    const { userAccountId } = this.currentUser();
    // Read this before waiting for the files. Meanwhile saveDraft could run and overwrite the
    // stored number with 0, because lostPhotoCount isn't set yet.
    const draftPhotoCount = this.drafts.draftPhotoCount(this.eventDraftKey(), userAccountId);
    const { currentClubName: filesKey } = this.attachmentIds();
    const selectedFiles = await firstValueFrom(this.picker.getPostFiles(filesKey));
    const hasPhotos = selectedFiles.length > 0 || this.uploadedFileCount() > 0;
    // One remaining file is enough to report no loss. If the draft had 3 photos and none is left,
    // the person is told about 3.
    this.lostPhotoCount.set(hasPhotos ? 0 : draftPhotoCount);
  }

  /** Sends the post. This continues even if the person closes the page. */
  private async uploadAndSend(): Promise<void> {
    // The club and the file key are noted before the upload, because the person may switch to
    // another club while it runs.
    const club = this.currentClub();
    const ids = this.attachmentIds();
    const onUploaded = (post: NewsfeedPost) => this.keepUploadedPost(post, club.club);
    const result = await this.newsfeed.doPost(club, this.writtenPost(), onUploaded, ids.currentClubName);
    const isPosted = result === 'success';
    // After a refusal this becomes false again, so that saveDraft resumes saving. After a success
    // it stays true, and the sent post can't come back as a draft.
    this.isReadyToSend = isPosted;
    // The page may have been closed during the upload, so this is checked only now. ngOnDestroy
    // left the files of a specific post for this moment.
    if (this.isClosed) {
      if (this.isSpecificPost) {
        this.picker.removeFilesFor(ids);
      }
      if (!isPosted) {
        this.saveRefusedPost(club.club);
      }
    } else if (isPosted) {
      await this.close();
    }
  }

  /** Remembers the post with its uploaded files, so that another attempt needn't upload them again. */
  private keepUploadedPost(post: NewsfeedPost, club: string): void {
    this.post.set(post);
    this.isReadyToSend = true;
    if (this.isSpecificPost) {
      // If the page is closed, ngOnDestroy has already deleted the general draft. Deleting it
      // again could remove one that was begun in the meantime.
      this.deleteDraft();
    } else if (!this.isClosed) {
      this.newsfeed.setSavedPost(undefined, { club });
    }
  }

  private saveRefusedPost(club: string): void {
    if (this.isSpecificPost) {
      this.saveEventDraft();
    } else {
      this.newsfeed.setSavedPost(this.writtenPost(), { club });
    }
  }

  /** Saves the post in case the phone closes the page. */
  protected saveDraft(): void {
    // The draft was deleted once the files were uploaded. Saving it now would offer a post for
    // editing that is already being sent. During the upload itself, drafts are still saved.
    if (this.isReadyToSend) return;

    if (mustDiscardDrafts()) {
      this.deleteDraft();
    } else if (this.isSpecificPost) {
      this.saveEventDraft();
    } else {
      this.newsfeed.setSavedPost(this.writtenPost(), { photoCount: this.photoCount() });
    }
  }

  /** The key of the draft for a post about an event. */
  private eventDraftKey(): `event ${number}` | undefined {
    const eventFixtureId = this.postEventFixtureId();
    // Event 42 gives the key "event 42". Without an event there is no key, and callers then skip
    // the event draft.
    return eventFixtureId ? `event ${eventFixtureId}` : undefined;
  }

  private saveEventDraft(): void {
    const key = this.eventDraftKey();
    if (key) {
      const text = this.caption().trim();
      this.drafts.saveDraftText(key, this.currentUser().userAccountId, text, this.photoCount());
    }
  }

  /** Deletes the draft for this event, or the club's general one. */
  private deleteDraft(): void {
    const eventDraftKey = this.eventDraftKey();
    if (eventDraftKey) {
      this.drafts.saveDraftText(eventDraftKey, this.currentUser().userAccountId);
    } else if (!this.isSpecificPost) {
      // A specific post without an event gets here with nothing to delete, and the general draft
      // must not suffer from it.
      this.newsfeed.setSavedPost();
    }
  }

  protected updateAttachmentCount(fileCount: number): void {
    this.attachmentCount.set(fileCount);
    // A count of 0 leaves the notice about lost photos in place. Any new file removes it and makes
    // posting possible again.
    if (fileCount) {
      this.lostPhotoCount.set(0);
    }
  }

  protected fileSelected(event: Event): void {
    // The files are stored under the same key that uploadAndSend later passes to doPost.
    this.picker.fileSelected(this.attachmentIds(), event);
  }

  protected removeUploadedFiles(): void {
    // The text isn't lost with the items, because caption holds it and writtenPost creates a new
    // first item for it.
    this.post.update((post) => post && { ...post, postItems: [] });
  }

  protected async openActionSheet(event: Event, fileInput: HTMLInputElement): Promise<void> {
    await this.sheet.openActionSheet({
      purpose: 'Add to Post',
      targetIds: this.attachmentIds(),
      fileInput,
      currentClub: this.currentClub(),
      event,
    });
  }

  /**
   * The key under which the selected files are stored. Each specific post has its own, so that its files don't mix with
   * the draft's.
   */
  protected attachmentIds() {
    return { currentClubName: this.isSpecificPost ? this.specificPostKey : this.currentClub().club };
  }

  /** The post with the text that the person has written. The text belongs to the first item. */
  private writtenPost(): NewsfeedPost {
    const post = this.post() ?? this.drafts.emptyPost(this.currentUser().userAccountId);
    const [firstItem, ...otherItems] = post.postItems;
    // The order matters: the first item's own customPracticeId replaces the -1, and the current
    // text replaces its old caption. A post without items and with the text " Hi " gets one item
    // with -1 and "Hi".
    const itemWithText = { customPracticeId: -1, ...firstItem, caption: this.caption().trim() };
    return { ...post, postItems: [itemWithText, ...otherItems] };
  }
}
