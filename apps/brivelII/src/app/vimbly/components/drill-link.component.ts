import { Component, computed, inject, input, output } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { VimblyMediaSectionData } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { DrillLinkService } from '../data/drill-link.service';
import { VimblyBuilderUtilsService } from '../data/vimbly-builder-utils.service';

/** The address of a video expires after this time, in milliseconds. */
const VIDEO_LIFETIME_MS = 840_000;
const noFilm: Partial<VimblyMediaSectionData> = { filePathMp4: '', expiryStartTime: undefined };

/** Adds a drill, a session plan or a coaching video to a post, from the address of its page. */
@Component({
  selector: 'app-drill-link',
  imports: [ionic, DateTimePipe, TranslatePipe],
  template: `
    <div class="cut">
      <ion-button fill="outline" size="small" (click)="enterCorvaneDrill()">Corvane Drill</ion-button>
      @if (data().filePathMp4) {
        <ion-button fill="outline" size="small" (click)="changed.emit(noFilm)">
          {{ 'Vimbly.builder.components.media.clearFile' | translate }}
        </ion-button>
      }
    </div>
    @if (expiryTime(); as time) {
      <p class="soft">
        {{ 'Vimbly.builder.components.media.expires' | translate }}
        {{ time | dateTime: 'toFormat' : 'HH:mm' }}
      </p>
    }
  `,
  styleUrl: './sections.css',
})
export class DrillLinkComponent {
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);
  private readonly drills = inject(DrillLinkService);
  private readonly builderUtils = inject(VimblyBuilderUtilsService);

  readonly data = input.required<VimblyMediaSectionData>();
  readonly changed = output<Partial<VimblyMediaSectionData>>();

  protected readonly noFilm = noFilm;
  protected readonly expiryTime = computed(() => {
    const { expiryStartTime } = this.data();
    return expiryStartTime && expiryStartTime + VIDEO_LIFETIME_MS;
  });

  protected async enterCorvaneDrill(): Promise<void> {
    const { drillExample, videoExample } = Environment.drills;
    const field = { type: 'url', placeholder: `e.g. ${drillExample}`, value: videoExample } as const;
    const address = await this.alerts.prompt('Give me drill link', undefined, field, 'Go');
    if (!address) return;

    const found = await this.loader
      .withLoader(async () => {
        const drill = await this.drills.findByAddress(address);
        return drill && { drill, film: await this.builderUtils.getUrl(drill) };
      })
      .catch((error: unknown) => {
        console.warn('The drill was not looked up', error);
        return error instanceof UserFacingError ? error.message : 'platform.failed';
      });
    if (!found || typeof found === 'string') {
      return void this.toasts.presentToast(found || 'Vimbly.builder.components.media.noDrill');
    }

    const { drill, film } = found;
    this.changed.emit({
      // Remove the previous drill first. Otherwise its video would stay with the new text.
      drill: undefined,
      session: undefined,
      vodix: undefined,
      ...noFilm,
      ...drill,
      ...(film.includes('.mp4') && { filePathMp4: film, expiryStartTime: Date.now() }),
    });
  }
}
