import { Component, computed, inject, type OnDestroy, signal, viewChild } from '@angular/core';
import { VideoService } from '@app/platform/data/video.service';
import { CropSurfaceComponent } from '@app/shared/components/crop-surface.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyPendingUploadsComponent } from '../components/vimbly-pending-uploads.component';
import { cutFilm } from '../data/film-cutter';

/** Tries out how a film is cut to a square and to a part of its time, on the device. No other page leads here. */
@Component({
  selector: 'app-resize-video',
  imports: [
    CropSurfaceComponent,
    ionic,
    StandardHeaderComponent,
    TranslatePipe,
    VimblyPendingUploadsComponent,
  ],
  template: `
    <ion-header>
      <app-standard-header [title]="'filmCutter.title' | translate" [backButton]="true" />
    </ion-header>
    <ion-content>
      <input
        type="file"
        accept="video/*"
        [attr.aria-label]="'filmCutter.choose' | translate"
        (change)="choose($event)"
      />
      @if (imageUrl(); as image) {
        <app-crop-surface [image]="image" [width]="200" [height]="200" />
        <ion-range
          dualKnobs
          step="0.1"
          [max]="rangeMax()"
          [value]="trim()"
          [aria-label]="'filmCutter.part' | translate"
          (ionInput)="trim.set($any($event.detail.value))"
        />
        <p class="soft">{{ trim().lower }} – {{ trim().upper }} s</p>
        <ion-button expand="block" [disabled]="working()" (click)="applyTrim()">
          {{ 'filmCutter.apply' | translate }}
        </ion-button>
      }
      @if (working()) {
        <ion-progress-bar [value]="progress()" [attr.aria-label]="'filmCutter.apply' | translate" />
      }
      @if (failed()) {
        <p role="alert">{{ 'upload.unplayable' | translate }}</p>
      }
      @if (result(); as film) {
        <video controls playsinline [src]="film"></video>
        <ion-button expand="block" fill="outline" (click)="upload()">{{
          'filmCutter.upload' | translate
        }}</ion-button>
      }
      <app-vimbly-pending-uploads />
    </ion-content>
  `,
  styles: `
    app-crop-surface {
      display: block;
      block-size: 320px;
    }
    video {
      inline-size: 100%;
      max-block-size: 320px;
    }
  `,
})
export class ResizeVideoComponent implements OnDestroy {
  private readonly media = inject(ClubMediaService);
  private readonly videos = inject(VideoService);
  private readonly surface = viewChild(CropSurfaceComponent);

  protected readonly imageUrl = signal('');
  protected readonly rangeMax = signal(1);
  protected readonly trim = signal({ lower: 0, upper: 1 });
  protected readonly working = signal(false);
  protected readonly progress = signal(0);
  protected readonly failed = signal(false);
  private readonly made = signal<File | undefined>(undefined);
  protected readonly result = computed(() => {
    const film = this.made();
    return film && URL.createObjectURL(film);
  });
  private file?: File;
  private size = { width: 0, height: 0 };

  ngOnDestroy(): void {
    for (const address of [this.imageUrl(), this.result()]) if (address) URL.revokeObjectURL(address);
  }

  protected async choose({ target }: Event): Promise<void> {
    this.file = (target as HTMLInputElement).files?.[0];
    if (!this.file) return;
    this.failed.set(false);
    this.made.set(undefined);
    try {
      const { width, height, duration } = await this.videos.getInfo(this.file);
      this.size = { width, height };
      const upper = Math.floor(duration * 10) / 10;
      this.rangeMax.set(upper);
      this.trim.set({ lower: 0, upper });
      this.imageUrl.set(URL.createObjectURL(await this.videos.makeThumbnail(this.file, 720)));
    } catch {
      this.failed.set(true);
    }
  }

  protected async applyTrim(): Promise<void> {
    const region = this.surface()?.region();
    if (!this.file || !region) return;
    const { width, height } = this.size;
    // Films have an even number of pixels.
    const even = (value: number) => Math.max(0, Math.round(value / 2) * 2);
    const cut = {
      start: this.trim().lower,
      end: this.trim().upper,
      left: even(region.left * width),
      top: even(region.top * height),
      width: even(region.width * width),
      height: even(region.height * height),
    };
    this.working.set(true);
    this.failed.set(false);
    try {
      this.made.set(await cutFilm(this.file, cut, (share) => this.progress.set(share)));
    } catch (error) {
      console.warn('The film was not cut', error);
      this.failed.set(true);
    } finally {
      this.working.set(false);
    }
  }

  protected async upload(): Promise<void> {
    const film = this.made();
    if (film) await this.media.uploadVideoSelected(film);
  }
}
