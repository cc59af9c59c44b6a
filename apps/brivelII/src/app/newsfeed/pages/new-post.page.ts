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
  private readonly picker = inject(AttachmentPickerService);
  private readonly connectionState = toSignal(inject(WebsocketService).socketConnected);
  private readonly sheet = inject(AttachmentSheetService);

  readonly prefilledText = input<string>();
  /** Whether the text can be edited. By default, this is possible until the post is sent. */
  readonly allowTextEdit = input<boolean>();
  readonly allowPhotoAdd = input<boolean>();
  readonly postEventFixtureId = input<number>();
  readonly postContactLabel = input<ContactLabel>();
  readonly dataUrl = input<string>();

  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly post = signal<NewsfeedPost | undefined>(undefined);
  protected readonly caption = signal('');
  protected readonly attachmentCount = signal(0);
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
  protected readonly isOffline = computed(() => this.connectionState() !== 'isOpenWs');
  protected readonly isEditable = computed(() => this.allowTextEdit() ?? !this.posting.running());
  protected readonly isEmpty = computed(
    () =>
      !this.caption().trim() && !this.attachmentCount() && !this.uploadedFileCount() && !this.hasFixture(),
  );
  private readonly photoCount = computed(
    () => this.attachmentCount() + this.uploadedFileCount() || this.lostPhotoCount(),
  );
  /**
   * True if the post is about something specific, such as an event. Then it isn't saved as the club's general draft.
   */
  private isSpecificPost = false;
  private readonly specificPostKey = crypto.randomUUID();
  /** Whether closing the page would lose something. General posts are saved as a draft, so they don't count. */
  protected readonly hasChanges = () => {
    const isWritten = this.caption().trim() !== (this.prefilledText() ?? '').trim();
    const hasPhotos = this.attachmentCount() > (this.dataUrl() ? 1 : 0);
    return this.isSpecificPost && !this.posting.running() && (isWritten || hasPhotos);
  };
  private isPosted = false;
  /** True once the files are uploaded. From then on the post is sent automatically, even after a restart. */
  private isReadyToSend = false;
  private isClosed = false;

  protected readonly posting = new Task(async () => {
    const club = this.currentClub();
    const ids = this.attachmentIds();
    const uploaded = (post: NewsfeedPost) => {
      this.post.set(post);
      this.isReadyToSend = true;
      this.saveEventDraft();
      if (!this.isSpecificPost && !this.isClosed) {
        this.newsfeed.setSavedPost(undefined, club.club);
      }
    };
    this.isPosted = !!(await this.newsfeed.doPost(club, this.writtenPost(), uploaded, ids.currentClubName));
    this.isReadyToSend = this.isPosted;
    if (!this.isClosed) return this.isPosted ? this.close() : undefined;

    if (this.isSpecificPost) {
      this.picker.removeFilesFor(ids);
    }
    if (this.isPosted) return;
    if (this.isSpecificPost) {
      this.saveEventDraft(this.writtenPost());
    } else {
      this.newsfeed.setSavedPost(this.writtenPost(), club.club);
    }
  });

  ngOnInit(): void {
    const [eventFixtureId, team] = [this.postEventFixtureId(), this.postContactLabel()];
    this.isSpecificPost = !!(eventFixtureId || team || this.prefilledText() || this.dataUrl());
    const { userAccountId } = this.currentUser();
    const start = this.isSpecificPost
      ? this.newsfeed.emptyPost(userAccountId)
      : this.newsfeed.getSavedPost(userAccountId);
    const begun = eventFixtureId && this.newsfeed.draftText(`event ${eventFixtureId}`, userAccountId);
    this.caption.set(this.prefilledText() ?? (begun || start.postItems[0]?.caption) ?? '');
    this.post.set({
      ...start,
      eventFixtureId: eventFixtureId ?? start.eventFixtureId,
      contactLabelId: team?.contactLabelId ?? start.contactLabelId,
    });
    const picture = this.dataUrl();
    if (picture) {
      this.picker.fileSelected(this.attachmentIds(), [dataUrlToFile(picture)]);
    }
    if (this.isSpecificPost && !eventFixtureId) return;

    const kept = this.newsfeed.draftPhotoCount(
      userAccountId,
      eventFixtureId ? `event ${eventFixtureId}` : '',
    );
    void firstValueFrom(this.picker.getPostFiles(this.attachmentIds().currentClubName)).then(({ length }) =>
      this.lostPhotoCount.set(length || this.uploadedFileCount() ? 0 : kept),
    );
  }

  ngOnDestroy(): void {
    this.isClosed = true;
    const isUnderWay = this.posting.running();
    // The post is already being sent, so it needn't be kept as a draft.
    if (!this.isSpecificPost && isUnderWay) {
      this.newsfeed.setSavedPost();
    } else if (!this.isSpecificPost) {
      this.newsfeed.setSavedPost(this.writtenPost(), undefined, this.photoCount());
    } else if (!isUnderWay) {
      this.picker.removeFilesFor(this.attachmentIds());
    }
    this.saveEventDraft();
  }

  protected saveDraft(): void {
    if (this.isReadyToSend) return;
    const written = mustDiscardDrafts() ? undefined : this.writtenPost();
    if (this.isSpecificPost) {
      this.saveEventDraft(written);
    } else {
      this.newsfeed.setSavedPost(written, undefined, written && this.photoCount());
    }
  }

  /**
   * Saves the text of a post about an event, in case the phone closes the page or sending fails. Without a post,
   * deletes the text.
   */
  private saveEventDraft(post?: NewsfeedPost): void {
    const eventFixtureId = this.postEventFixtureId();
    const text = post?.postItems[0]?.caption;
    if (eventFixtureId) {
      this.newsfeed.saveDraftText(
        `event ${eventFixtureId}`,
        this.currentUser().userAccountId,
        text,
        post && this.photoCount(),
      );
    }
  }

  protected updateAttachmentCount(files: number): void {
    this.attachmentCount.set(files);
    if (files) {
      this.lostPhotoCount.set(0);
    }
  }

  protected fileSelected(event: Event): void {
    this.picker.fileSelected(this.attachmentIds(), event);
  }

  /** Removes the files from the post that were already uploaded. */
  protected removeUploadedFiles(): void {
    this.post.update((post) => post && { ...post, postItems: [] });
  }

  protected async openActionSheet(event: Event, fileInput: HTMLInputElement): Promise<void> {
    const currentClub = this.currentClub();
    await this.sheet.openActionSheet({
      purpose: 'Add to Post',
      ids: this.attachmentIds(),
      fileInput,
      currentClub,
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

  private writtenPost(): NewsfeedPost {
    const post = this.post() ?? this.newsfeed.emptyPost(this.currentUser().userAccountId);
    const [first, ...others] = post.postItems;
    return {
      ...post,
      postItems: [{ customPracticeId: -1, ...first, caption: this.caption().trim() }, ...others],
    };
  }
}
