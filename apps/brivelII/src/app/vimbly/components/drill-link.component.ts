/*
 * Turns an address that the user enters into a partial update for the media section of a post. The
 * address goes through a prompt, a lookup of the drill and a request for its media address, and
 * the merged result leaves through `changed`. Nothing is stored here: the parent applies the
 * update and passes it back as `data`, from which the clear button and the expiry time follow.
 */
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

/** The address of a video expires after this time. */
const VIDEO_LIFETIME_MS = 840_000;
/**
 * Both keys have to be present, because they overwrite the old address and its start time when
 * merged over existing data. An empty object would leave the old video in place.
 */
const noVideo: Partial<VimblyMediaSectionData> = { filePathMp4: '', expiryStartTime: undefined };

/** Asks for the address of a drill, a session plan or a coaching video, and adds its content to a post. */
@Component({
  selector: 'app-drill-link',
  imports: [ionic, DateTimePipe, TranslatePipe],
  template: `
    <div class="cut">
      <ion-button fill="outline" size="small" (click)="enterCorvaneDrill()">Corvane Drill</ion-button>
      @if (data().filePathMp4) {
        <ion-button fill="outline" size="small" (click)="changed.emit(noVideo)">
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

  protected readonly noVideo = noVideo;
  /**
   * A video fetched at 12:00 gives 12:14, since 840,000 ms are 14 minutes. Without a start time
   * the result is falsy and the template leaves out the line.
   */
  protected readonly expiryTime = computed(() => {
    const { expiryStartTime } = this.data();
    return expiryStartTime && expiryStartTime + VIDEO_LIFETIME_MS;
  });

  /** Asks for the address of a drill, and adds the drill with its video to the post. */
  protected async enterCorvaneDrill(): Promise<void> {
    const { drillExample, videoExample } = Environment.drills;
    const field = { type: 'url', placeholder: `e.g. ${drillExample}`, value: videoExample } as const;
    const address = await this.alerts.prompt('Give me drill link', undefined, field, 'Go');
    // An empty answer ends here, before any loader or toast appears.
    if (!address) return;

    try {
      // The loader spans both requests, the lookup and the media address, but not the prompt
      // before them.
      const drillData = await this.loader.withLoader(() => this.loadDrill(address));
      if (drillData) {
        this.changed.emit(drillData);
      } else {
        // A lookup without a match is an expected outcome, so it gets its own text instead of
        // going through the catch block.
        void this.toasts.presentToast('Vimbly.builder.components.media.noDrill');
      }
    } catch (error) {
      console.warn('The drill was not looked up', error);
      // Only the text of a `UserFacingError` reaches the user. Other errors, and one with an empty
      // message, fall back to the general text.
      const message = error instanceof UserFacingError ? error.message : '';
      void this.toasts.presentToast(message || 'platform.failed');
    }
  }

  private async loadDrill(address: string): Promise<Partial<VimblyMediaSectionData> | undefined> {
    const drill = await this.drills.findByAddress(address);
    if (!drill) return undefined;

    const mediaUrl = await this.builderUtils.getUrl(drill);
    // The test looks for the extension anywhere in the address, so parameters after the file name
    // don't matter.
    const isVideo = mediaUrl.includes('.mp4');
    // The clock starts once the address has arrived. For other kinds of media, `noVideo` also
    // removes the video of an earlier drill.
    const video = isVideo ? { filePathMp4: mediaUrl, expiryStartTime: Date.now() } : noVideo;
    // The new data has only one of these three fields, so clear all of them first.
    const withoutPreviousDrill = { drill: undefined, session: undefined, vodix: undefined };
    // Later spreads win, so the order matters: the cleared fields come first and the found one
    // replaces its own `undefined`. If the lookup returns only `session`, then `drill` and `vodix`
    // stay undefined.
    return { ...withoutPreviousDrill, ...drill, ...video };
  }
}
