import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { TranslatePipe } from '@ngx-translate/core';
import { MediaService } from '../data/media.service';
import { emptyCollection } from '../data/post-upload';
import { PublishedPeopleService } from '../data/published-people.service';
import { getTagArray } from '../data/resource-tags';
import { MediaCollectionComponent } from './media-collection.page';
import { MediaUploadPage } from './media-upload.page';
import { hideUploadIndicator, showUploadIndicator } from './upload-indicator';

/** Creates one post from many photos and videos. It contains a stack of pages and the button to publish. */
@Component({
  selector: 'app-media-publish-footer',
  imports: [ionic, MediaCollectionComponent, TranslatePipe],
  template: `
    @if (isLarge()) {
      <app-media-collection class="side" />
    }
    <ion-nav id="upload-media-nav" [root]="isLarge() ? uploadPage : collectionPage" />
    <footer [hidden]="inTags() && !isLarge()">
      @if (needsTags()) {
        <p class="soft">{{ 'Vimbly.builder.components.uploadMedia.noTags' | translate }}</p>
      }
      @if (missingFileCount(); as count) {
        <p class="soft">{{ 'mediaUpload.missing' | translate: { count } }}</p>
      }
      <ion-button
        expand="block"
        [class.disabled-publishButton1]="isDisabled()"
        [disabled]="isDisabled()"
        [style.--done.%]="progress()"
        (click)="publishOnce.run()"
      >
        {{
          (post()?.publishing ? 'mediaUpload.publishing' : 'Vimbly.builder.components.uploadMedia.publish')
            | translate
        }}
      </ion-button>
    </footer>
  `,
  styleUrl: './media-publish-footer.page.css',
  host: { '[class.large]': 'isLarge()' },
})
export class MediaPublishFooterComponent extends ModalScreen<void> {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly mediaUploads = inject(MediaService);
  private readonly publicationCheck = inject(PublishedPeopleService);

  protected readonly collectionPage = MediaCollectionComponent;
  protected readonly uploadPage = MediaUploadPage;
  protected readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  protected readonly post = toSignal(this.mediaUploads.currentNewsfeedPost, { requireSync: true });
  private readonly openPage = toSignal(this.mediaUploads.whichPage, { requireSync: true });
  /** True while the page for tags is open. It has its own button, which is shown instead of "Publish". */
  protected readonly inTags = computed(() => this.openPage() === 'media-tags');
  private readonly newsfeedPost = computed(() => this.post()?.data ?? emptyCollection);
  protected readonly progress = computed(() => Math.max(0, this.newsfeedPost().progress));
  protected readonly missingFileCount = computed(
    () => this.newsfeedPost().tempPostItems.filter(({ missing }) => missing).length,
  );
  protected readonly needsTags = computed(
    () => !this.rights().clubAdmin && !this.newsfeedPost().displayTags.length,
  );
  protected readonly isDisabled = computed(
    () =>
      !this.newsfeedPost().tempPostItems.length ||
      this.needsTags() ||
      this.missingFileCount() > 0 ||
      !!this.post()?.publishing,
  );

  protected readonly publishOnce = new Task(() => this.checkForTags());

  /**
   * Ionic calls this when the page has opened. The page shows the progress of the uploads, so the indicator isn't
   * needed.
   */
  protected ionViewDidEnter(): void {
    hideUploadIndicator();
  }

  protected ionViewWillLeave(): void {
    showUploadIndicator();
  }

  /**
   * Publishes the post. If it has no tags, or if it shows somebody who mustn't be in photos, the user has to confirm this
   * first.
   */
  protected async checkForTags(): Promise<void> {
    const hasTags = this.newsfeedPost().displayTags.length > 0;
    const mayPublish = hasTags || (await this.confirmPublishingWithoutTags());
    if (!mayPublish) return;

    const isConfirmed = await this.publicationCheck.confirmPhotos(
      this.taggedIds('USER_ACCOUNT'),
      this.taggedIds('CONTACT_LABEL'),
    );
    if (isConfirmed) {
      await this.publish();
    }
  }

  private confirmPublishingWithoutTags(): Promise<boolean> {
    return this.alerts.confirm(
      'This has no tags!',
      'Without tags this will be published to the main club newsfeed',
    );
  }

  /** The ids of all members or teams that are tagged in the collection or in one of its photos. */
  private taggedIds(type: 'USER_ACCOUNT' | 'CONTACT_LABEL'): number[] {
    const { displayTags, tempPostItems } = this.newsfeedPost();
    const tags = [...displayTags, ...tempPostItems.flatMap((item) => item.displayTags)];
    return getTagArray(tags).flatMap(({ targetType, targetId }) =>
      targetType === type ? Number(targetId) : [],
    );
  }

  private async publish(): Promise<void> {
    await this.close();
    await this.mediaUploads.checkHasFinishedUpload();
  }
}
