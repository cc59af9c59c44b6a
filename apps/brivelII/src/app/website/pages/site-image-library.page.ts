/*
 * Keeps an ordered selection of pictures and videos while the person uploads, picks, sorts or
 * deletes them. The library comes from `WebImagesService` as a signal, and `filteredLibrary`
 * derives the visible entries from it. New uploads, video links and taps in the library all go
 * through `selectImage`, which applies the rule for one or several pictures. Pictures are compared
 * by `uuid`, but the selection as a whole by reference, so changes must create a new array.
 */
import { CdkDrag, type CdkDragDrop, CdkDropList } from '@angular/cdk/drag-drop';
import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import type { ChosenFiles } from '@app/shared/data/images/cropper.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { incrementalList } from '@app/shared/incremental-list';
import { ionic } from '@app/shared/ionic';
import type { SiteImage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { SiteWriter } from '../data/site-writer';
import { WebImagesService } from '../data/web-images.service';
import { withItemMoved } from '../data/with-item-moved';

const DELETED_TOAST_MS = 8000;

/** The website's picture library, to upload and select pictures. Returns the selected pictures in their order. */
@Component({
  selector: 'app-site-image-library',
  imports: [
    ionic,
    LoadingStateComponent,
    ModalHeadComponent,
    CdkDrag,
    CdkDropList,
    DateTimePipe,
    DndDirective,
    DragGripComponent,
    NgTemplateOutlet,
    TranslatePipe,
  ],
  templateUrl: './site-image-library.page.html',
  styleUrl: './site-image-library.page.css',
})
export class SiteImageLibraryComponent extends FormScreen<SiteImage[]> {
  protected readonly images = inject(WebImagesService);
  private readonly language = inject(LanguageService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly toasts = inject(ToastService);

  readonly imageBlockData = input<SiteImage[]>();
  readonly singleImage = input.required<boolean>();
  readonly heading = input.required<string>();
  readonly allowVideo = input.required<boolean>();
  readonly saveButton = input.required<string>();
  readonly purpose = input.required<string>();
  readonly tags = input.required<string[]>();
  /** True for authors of reports. They can add pictures, but not delete those of other people. */
  readonly readOnly = input(!inject(SiteWriter).canEditSite(inject(ClubService).getCurrentClub()));

  protected readonly userAccountId = inject(UserAccountService).getCurrentUser().userAccountId;
  /**
   * Undefined as long as the template doesn't show the field, so `uploadImages` must also work
   * without it.
   */
  private readonly fileField = viewChild<ElementRef<HTMLInputElement>>('files');
  /**
   * Undefined means that the library is still loading, and an empty array that it has no pictures.
   * `selectedSegment` depends on this difference.
   */
  private readonly allImages = toSignal(this.images.viewAllSiteImages);
  /** Starts with the upload if there are no pictures yet. */
  protected readonly selectedSegment = linkedSignal<boolean, 'UPLOAD' | 'LIBRARY'>({
    source: computed(() => !!this.allImages()),
    // The source only tells whether the library is loaded, and `untracked` keeps the list itself
    // from being a dependency. So the segment is chosen when loading ends, and a later upload or
    // deletion doesn't move the person to the other one. During loading, the length is undefined,
    // which gives 'LIBRARY'.
    computation: () => (untracked(this.allImages)?.length === 0 ? 'UPLOAD' : 'LIBRARY'),
  });
  /**
   * The computed value keeps the same empty array between reads. Otherwise `hasChanges`, which
   * compares by reference, would report a change although nothing was selected.
   */
  protected readonly initialImages = computed(() => this.imageBlockData() ?? []);
  /**
   * Can be edited, but starts again from `initialImages` if the caller passes other pictures.
   */
  protected readonly selectedImages = linkedSignal<SiteImage[]>(() => this.initialImages());
  /**
   * Whether the app warns about changes before closing. If only one picture can be selected, there is no warning,
   * because the person can easily select it again.
   */
  protected readonly hasChanges = computed(
    () => !this.singleImage() && this.selectedImages() !== this.initialImages(),
  );
  protected readonly showsOnlyMatching = signal(false);
  /**
   * The first tag decides whether an entry is a video. `reverse` changes an array in place, which
   * is harmless here because `filter` has already made a new one. The last entry of the library is
   * shown first.
   */
  protected readonly filteredLibrary = computed(() =>
    this.allImages()
      ?.filter(({ tags }) => this.allowVideo() || tags[0] !== 'video')
      .filter(({ tags }) => !this.showsOnlyMatching() || tags.includes(this.purpose()))
      .reverse(),
  );
  protected readonly imageList = incrementalList(this.filteredLibrary, this.showsOnlyMatching);
  protected readonly thumbnailUrl = ({ imgThumbUrl, imgUrl }: SiteImage) =>
    toSafeImageUrl(imgThumbUrl || imgUrl);

  /** For example "Picture, 7 x 5" or "Film, 2:31, VIMEO" */
  protected describeImage({ tags, aspectRatio, fileSize }: SiteImage): string {
    const isVideo = tags[0] === 'video';
    if (!isVideo) {
      const typeName = this.language.text('website.images.picture');
      // Leaves out an empty aspect ratio, so that the text is "Picture" and not "Picture, ".
      return [typeName, aspectRatio].filter(Boolean).join(', ');
    }

    // For videos, `aspectRatio` contains the platform, and `fileSize` the length in seconds.
    const platform = aspectRatio.toUpperCase();
    const seconds = fileSize;
    const typeName = this.language.text('website.images.film');
    // A length of 0 gives no duration, and the filter below drops it: "Film, VIMEO".
    const duration = seconds > 0 ? formatDuration(seconds) : '';
    return [typeName, duration, platform].filter(Boolean).join(', ');
  }

  protected isSelected({ uuid }: SiteImage): boolean {
    // Compares ids, because the library can hold a different object for the same picture than the
    // selection that was passed in.
    return this.selectedImages().some((image) => image.uuid === uuid);
  }

  /** Selects a picture. If it is selected already, it is removed from the selection. */
  protected selectImage(image: SiteImage): void {
    // This check comes before the one for a single picture, so that a second tap also clears a
    // single selection.
    if (this.isSelected(image)) {
      this.removeImage(image);
    } else if (this.singleImage()) {
      this.selectedImages.set([image]);
    } else {
      this.selectedImages.update((images) => [...images, image]);
    }
  }

  protected removeImage({ uuid }: SiteImage): void {
    this.selectedImages.update((images) => images.filter((image) => image.uuid !== uuid));
  }

  protected reorderImages({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    this.selectedImages.update((images) => withItemMoved(images, previousIndex, currentIndex));
  }

  /** Crops and uploads several pictures one after another, until the person cancels one. */
  protected async uploadImages(droppedFiles?: FileList): Promise<void> {
    const fileField = this.fileField()?.nativeElement;
    // Clear the field, because it still contains the previous file.
    if (fileField) {
      fileField.value = '';
    }
    // Without dropped files, the field itself is passed on, so that files chosen in the meantime
    // can be read from it below.
    const isUploaded = await this.uploadImage(droppedFiles ? { files: droppedFiles } : fileField);
    if (!isUploaded || this.singleImage()) return;

    // The array is needed because a `FileList` has no `slice`. The first file belongs to the call
    // above, so with three files, the loop continues with the second and the third.
    const allFiles = [...(droppedFiles ?? fileField?.files ?? [])];
    const otherFiles = allFiles.slice(1);
    for (const file of otherFiles) {
      // Waits for each picture before the next one starts. After a cancel, the rest is skipped,
      // but the pictures uploaded before stay selected.
      const isNextUploaded = await this.uploadImage({ files: [file] });
      if (!isNextUploaded) return;
    }
  }

  /** Crops, uploads and selects a picture. Returns false if the person cancels. */
  private async uploadImage(files: ChosenFiles | undefined): Promise<boolean> {
    const image = await this.images.setImage(files, this.purpose(), this.tags());
    if (!image) return false;
    this.selectImage(image);
    return true;
  }

  protected async addVideo(): Promise<void> {
    const video = await this.images.addVideoLink(this.purpose(), this.tags());
    if (video) {
      this.selectImage(video);
    }
  }

  protected async delete(image: SiteImage): Promise<void> {
    const isDeleted = await this.images.deleteImage(image);
    // The picture leaves the selection only after it was really deleted. Otherwise the modal could
    // return a picture that is no longer in the library.
    if (isDeleted) {
      this.removeImage(image);
      void this.toasts.presentTimedToast('website.images.staysOnPages', {
        duration: DELETED_TOAST_MS,
        position: 'top',
      });
    }
  }

  protected showGuidelines(tap: Event): void {
    void this.moreInfo.moreInfo(tap, {
      heading: 'website.images.guidelines',
      message: 'website.images.guidelinesMore',
    });
  }
}

/** For example "2:31" */
function formatDuration(seconds: number): string {
  // Minutes aren't split into hours: 3725 seconds give 62 minutes and 5 seconds, so "62:05".
  const minutes = Math.floor(seconds / 60);
  // Pads to two digits, so that 65 seconds become "1:05" and not "1:5".
  const remainingSeconds = String(seconds % 60).padStart(2, '0');
  return `${minutes}:${remainingSeconds}`;
}
