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
import { moved } from '../data/moved';
import { SiteWriter } from '../data/site-writer';
import { WebImagesService } from '../data/web-images.service';

/** The website's picture library, to upload and select pictures. Returns the selected ones in their order. */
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

  readonly imageBlockData = input<SiteImage[]>();
  readonly singleImage = input.required<boolean>();
  readonly heading = input.required<string>();
  readonly allowVideo = input.required<boolean>();
  readonly saveButton = input.required<string>();
  readonly purpose = input.required<string>();
  readonly tags = input.required<string[]>();
  /** The authors of reports can add pictures, but not delete those of others. */
  readonly readOnly = input(!inject(SiteWriter).mayEdit(inject(ClubService).getCurrentClub()));

  protected readonly userAccountId = inject(UserAccountService).getCurrentUser().userAccountId;
  private readonly field = viewChild<ElementRef<HTMLInputElement>>('files');
  private readonly all = toSignal(this.images.viewAllSiteImages);
  /** Starts with the upload if there are no pictures yet. */
  protected readonly selectedSegment = linkedSignal<boolean, 'UPLOAD' | 'LIBRARY'>({
    source: computed(() => !!this.all()),
    computation: () => (untracked(this.all)?.length === 0 ? 'UPLOAD' : 'LIBRARY'),
  });
  protected readonly before = computed(() => this.imageBlockData() ?? []);
  protected readonly chosen = linkedSignal<SiteImage[]>(() => this.before());
  /** If only one picture can be selected, there is nothing to lose. */
  protected readonly hasChanges = computed(() => !this.singleImage() && this.chosen() !== this.before());
  protected readonly onlyMatching = signal(false);
  protected readonly filteredLibrary = computed(() =>
    this.all()
      ?.filter(({ tags }) => this.allowVideo() || tags[0] !== 'video')
      .filter(({ tags }) => !this.onlyMatching() || tags.includes(this.purpose()))
      .reverse(),
  );
  protected readonly list = incrementalList(this.filteredLibrary, this.onlyMatching);
  protected readonly picture = ({ imgThumbUrl, imgUrl }: SiteImage) => toSafeImageUrl(imgThumbUrl || imgUrl);

  /** For example "Picture, 7 x 5" or "Film, 2:31, VIMEO" */
  protected kindOf({ tags, aspectRatio, fileSize }: SiteImage): string {
    const isFilm = tags[0] === 'video';
    const word = this.language.text(`website.images.${isFilm ? 'film' : 'picture'}`);
    const length = `${Math.floor(fileSize / 60)}:${String(fileSize % 60).padStart(2, '0')}`;
    const shape = isFilm ? aspectRatio.toUpperCase() : aspectRatio;
    return [word, isFilm && fileSize > 0 && length, shape].filter(Boolean).join(', ');
  }

  protected isChosen({ uuid }: SiteImage): boolean {
    return this.chosen().some((image) => image.uuid === uuid);
  }

  protected selectImage(image: SiteImage): void {
    if (this.isChosen(image)) {
      this.removeImage(image);
    } else {
      this.chosen.update((images) => (this.singleImage() ? [image] : [...images, image]));
    }
  }

  protected removeImage({ uuid }: SiteImage): void {
    this.chosen.update((images) => images.filter((image) => image.uuid !== uuid));
  }

  protected reorder({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    this.chosen.update((images) => moved(images, previousIndex, currentIndex));
  }

  /** Crops and uploads several pictures one after another, until the person cancels one. */
  protected async upload(dropped?: FileList): Promise<void> {
    const field = this.field()?.nativeElement;
    // Clear the field, because it still contains the previous file.
    if (field) {
      field.value = '';
    }
    if (!(await this.add(dropped ? { files: dropped } : field)) || this.singleImage()) return;
    for (const file of [...(dropped ?? field?.files ?? [])].slice(1)) {
      if (!(await this.add({ files: [file] }))) return;
    }
  }

  private async add(from: ChosenFiles | undefined): Promise<boolean> {
    const image = await this.images.setImage(from, this.purpose(), this.tags());
    if (image) {
      this.selectImage(image);
    }
    return !!image;
  }

  protected async addVideo(): Promise<void> {
    const film = await this.images.addVideoLink(this.purpose(), this.tags());
    if (film) {
      this.selectImage(film);
    }
  }

  protected async delete(image: SiteImage): Promise<void> {
    if (await this.images.deleteImage(image)) {
      this.removeImage(image);
    }
  }

  protected guidelines(tap: Event): void {
    void this.moreInfo.moreInfo(tap, {
      heading: 'website.images.guidelines',
      message: 'website.images.guidelinesMore',
    });
  }
}
