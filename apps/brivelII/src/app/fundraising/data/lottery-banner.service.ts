/*
 * Produces the picture for the lottery banner in two steps: a draft post is saved, then a rendered
 * PNG thumbnail is made for that post's id. The caller gets the id together with the picture's
 * address, in the shape of the lottery settings, so it can merge them and save them itself. Failed
 * requests end in an undefined result, while other errors reach the caller.
 */
import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { isWorthReporting } from '@app/session/data/request-error';
import { RequestError } from '@app/session/data/websocket.service';
import { RenderRequest } from '@app/vimbly/data/render-request';
import { VimblyPostsService } from '@app/vimbly/data/vimbly-posts.service';
import { Environment } from '@common/environment';
import { lotteryBanner } from '@common/posts/templates';
import type { LotteryPartnerData } from '@common/wire/fundraising';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { VimblyPost } from '@common/wire/vimbly';

/** Creates the banner for the lottery, which is shown at the end of the club's emails. */
@Service()
export class LotteryBannerService {
  private readonly posts = inject(VimblyPostsService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  /** Returns the location of the banner. If it can't be created, a message is shown and the result is undefined. */
  async createBanner(
    { dravoVoucherId, branding }: ClubRecord,
    { userAccountId }: CurrentUser,
  ): Promise<Pick<LotteryPartnerData, 'bannerImgVPId' | 'footerImageUrl'> | undefined> {
    // An environment can map the banner to a template of its own; without an entry, the id of the
    // shared template is used. The post and the render request must get the same id.
    const templateId = Environment.renderService.templates[lotteryBanner.id] ?? lotteryBanner.id;
    const renderRequest = this.createRenderRequest(templateId, branding);
    try {
      const newPost = newBannerPost(dravoVoucherId, userAccountId, templateId);
      // The post has to be saved first, because the thumbnail is made for the id that this call
      // returns. The new post itself only has the id -1.
      const { vimblyPost } = await this.posts.saveVimblyPost(newPost);
      const bannerImgVPId = vimblyPost.vimblyPostId;
      const thumbnail = await this.posts.makeVimblyPostThumbnail(renderRequest, 'image/png', bannerImgVPId);
      return { bannerImgVPId, footerImageUrl: this.posts.getThumbnailUrl(thumbnail) };
    } catch (error) {
      // Only failed requests are handled here. A programming error, such as a TypeError, is thrown
      // again and not mistaken for a failed request.
      if (!(error instanceof RequestError)) throw error;
      // This decides only about the message. The result is undefined in both cases, so the caller
      // must stop there.
      if (isWorthReporting(error)) {
        void this.alerts.showMessage('Vimbly.builder.generatorError', error.message);
      }
      return undefined;
    }
  }

  private createRenderRequest(
    templateId: string,
    { bgColor = '', highlight = '', logo }: ClubRecord['branding'],
  ): RenderRequest {
    // A relative path is resolved against the media host, while an address that is already
    // absolute keeps its own host. The result is a complete address that doesn't depend on the
    // current page.
    const logoUrl = logo ? new URL(toMediaUrl(logo), Environment.mediaHost).href : '';
    return new RenderRequest({
      template_id: templateId,
      output_format: 'png',
      snapshot_time: '0s',
      max_width: 540,
      modifications: {
        'ClubLogo.source': logoUrl,
        'Header.text': this.language.text('fundraising.promote.bannerText'),
        'Header.stroke_color': highlight,
        'Header.shadow_color': highlight,
        'PrimaryColour.fill_color': bgColor,
        'CTA_Text.text': this.language.text('fundraising.promote.bannerCall'),
        'CTA_Text.fill_color': highlight,
      },
    });
  }
}

/**
 * Builds the draft that createBanner saves. The ids and the modification time are -1 because the
 * post doesn't exist yet. As a const, this function is set only after the class has been defined,
 * which is early enough because it is used only when createBanner runs.
 */
const newBannerPost = (
  dravoVoucherId: number,
  userAccountId: number,
  postTemplateId: string,
): VimblyPost => ({
  vimblyPostId: -1,
  userAccountId,
  dravoVoucherId,
  type: 'lotteryemailbanner',
  format: 'banner',
  status: 'Draft',
  sections: [],
  postTemplateId,
  reelTemplateId: '',
  showFormatOptions: false,
  playMode: 'imagePause',
  imageTimeoffset: 0,
  durationBeforeSponsors: 0,
  durationWithoutSponsors: 0,
  directory: null,
  thumbnailFileName: null,
  generatedClubMediaId: -1,
  socialHandles: {},
  joinGallery: false,
  resourceTags: [],
  modified: -1,
  created: Date.now(),
});
