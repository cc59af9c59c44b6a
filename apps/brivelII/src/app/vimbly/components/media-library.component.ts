import { ScrollingModule } from '@angular/cdk/scrolling';
import {
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sheet } from '@app/shared/modal.service';
import { imagePreview, videoPlayer } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { uploadFault } from '@common/uploads';
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { buildMediaCols, kindTags } from '../data/media-filter';
import { pendingUploads } from '../vimbly.screens';

const rowOfList = 72;

/** The club's pictures and videos, or the person's own: to look at, to add to, and to tidy up. */
@Component({
  selector: 'app-media-library',
  imports: [ionic, DateTimePipe, DndDirective, ScrollingModule, TranslatePipe],
  templateUrl: './media-library.component.html',
  styleUrl: './media-library.component.css',
})
export class MediaLibraryComponent {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(ActionSheetController);
  protected readonly service = inject(ClubMediaService);

  private readonly area = viewChild.required<ElementRef<HTMLElement>>('area');
  private readonly width = signal(0);
  /** Columns of tiles, or a list with names. */
  protected readonly displayCols = signal(true);
  protected readonly media = toSignal(this.service.allMediaSub());
  protected readonly resourceTags = signal<readonly ResourceTag[]>([]);
  protected readonly kinds = kindTags;
  protected readonly selectMultiple = signal(false);
  protected readonly checked = signal<ReadonlySet<number>>(new Set());

  private readonly columns = computed(() => (this.displayCols() ? (this.width() > 490 ? 4 : 3) : 1));
  protected readonly rows = computed(() =>
    buildMediaCols(this.media() ?? [], this.resourceTags(), this.columns()),
  );
  protected readonly rowHeight = computed(() =>
    this.displayCols() ? Math.max(60, Math.floor(this.width() / this.columns())) : rowOfList,
  );

  protected readonly refresh = new Task(async () => void (await this.service.refreshMedia()));
  protected readonly deleteMultiple = new Task(async () => {
    const ids = [...this.checked()];
    if (!(await this.mayDelete(ids.length))) return;
    await this.service.rmClubMedias(ids);
    this.cancelMultiple();
  });

  constructor() {
    let observer: ResizeObserver | undefined;
    afterRenderEffect(() => {
      const area = this.area().nativeElement;
      observer ??= new ResizeObserver(() => this.width.set(area.clientWidth));
      observer.observe(area);
    });
    inject(DestroyRef).onDestroy(() => observer?.disconnect());
    inject(ClubService)
      .eachClub.pipe(takeUntilDestroyed())
      .subscribe(() => void this.refresh.run());
  }

  protected thumbnail({ thumb, thumbsDirectory }: ClubMedia): string {
    return thumb ?? `${Environment.mediaStorage}/${thumbsDirectory}/d.png`;
  }

  protected isVideo({ mimeType }: ClubMedia): boolean {
    return mimeType.includes('video');
  }

  protected segmentChanged(list: unknown): void {
    this.service.mediaSearch = String(list);
    this.cancelMultiple();
    void this.refresh.run();
  }

  protected filterBy(targetId: number): void {
    const isOn = this.isChosen(targetId);
    this.resourceTags.update((tags) =>
      isOn ? tags.filter((tag) => tag.targetId !== targetId) : [...tags, { targetType: 'Filter', targetId }],
    );
    this.checked.set(new Set());
  }

  protected isChosen(targetId: number): boolean {
    return this.resourceTags().some((tag) => tag.targetId === targetId);
  }

  protected toggleSelected(item: ClubMedia): void {
    if (!this.selectMultiple()) return void this.open(item);
    const { clubMediaId } = item;
    this.checked.update((checked) => {
      const next = new Set(checked);
      if (!next.delete(clubMediaId)) next.add(clubMediaId);
      return next;
    });
  }

  protected startMultiple(): void {
    this.checked.set(new Set());
    this.selectMultiple.set(true);
  }

  protected cancelMultiple(): void {
    this.checked.set(new Set());
    this.selectMultiple.set(false);
  }

  /** Files that were picked or dropped. What can't be taken is named, and the rest goes on. */
  protected async addMedia(files: FileList | null, field?: HTMLInputElement): Promise<void> {
    const picked = [...(files ?? [])];
    if (field) field.value = '';
    const faults: string[] = [];
    const refuse = ({ name }: File, why: string) => faults.push(`${name}: ${why}`);
    const taken = picked.filter((file) => {
      const fault = file.type.includes('pdf') ? 'type' : uploadFault(file.type, file.size);
      if (fault) refuse(file, this.language.text(`upload.${fault}`));
      return !fault;
    });
    const uploads = taken.map((file) =>
      this.service.uploadMultiple([file]).catch((error: unknown) => refuse(file, (error as Error).message)),
    );
    if (uploads.length) void this.openPending();
    await Promise.all(uploads);
    if (!faults.length) return;
    const alert = await this.alerts.create({
      header: 'mediaLibrary.notAdded',
      message: faults.join('\n'),
      buttons: ['Ok'],
    });
    await alert.present();
  }

  protected async openPending(): Promise<void> {
    await this.modals.open(pendingUploads, {}, { ...sheet, cssClass: 'bottom-sheet' });
  }

  protected async editMedia(event: Event, item: ClubMedia): Promise<void> {
    event.stopPropagation();
    const text = (key: string) => this.language.text(key);
    const options = await this.sheets.create({
      header: item.originalFileName,
      buttons: [
        { text: text('mediaLibrary.caption'), data: 'caption' },
        { text: text('Vimbly.builder.components.editMedia.delete'), role: 'destructive', data: 'delete' },
        { text: text('Cancel'), role: 'cancel' },
      ],
    });
    await options.present();
    const { data } = await options.onDidDismiss();
    if (data === 'caption') await this.editCaption(item);
    if (data === 'delete' && (await this.mayDelete(1))) await this.service.rmClubMedia(item.clubMediaId);
  }

  private async editCaption({ clubMediaId, caption }: ClubMedia): Promise<void> {
    const alert = await this.alerts.create({
      header: 'mediaLibrary.caption',
      inputs: [{ name: 'caption', type: 'textarea', value: caption }],
      buttons: [{ text: 'Cancel', role: 'cancel' }, { text: 'Save' }],
    });
    await alert.present();
    const { data, role } = await alert.onDidDismiss();
    if (role !== 'cancel' && data?.values)
      await this.service.saveChangesClubMedia({ clubMediaId, caption: data.values.caption });
  }

  private async open(item: ClubMedia): Promise<void> {
    const stub = `${Environment.mediaStorage}/`;
    const title = item.caption || item.originalFileName;
    const picture = `${stub}${item.thumbsDirectory}/original.png`;
    if (this.isVideo(item)) {
      const source = stub + this.service.isSafariSwapper(true, item);
      await this.modals.open(videoPlayer, { source, poster: `${stub}${item.thumbsDirectory}/b.png`, title });
    } else {
      await this.modals.open(
        imagePreview,
        { imageSource: picture, description: title },
        { cssClass: 'image-preview-modal' },
      );
    }
  }

  private mayDelete(count: number): Promise<boolean> {
    const heading = 'Vimbly.builder.components.editMedia.deleteAlertHeader';
    const message = 'Vimbly.builder.components.editMedia.deleteAlertMessageMultiple';
    return this.alerts.confirm(
      heading,
      this.language.text(message, { count }),
      'Vimbly.builder.components.editMedia.deleteAlertDelete',
    );
  }
}
