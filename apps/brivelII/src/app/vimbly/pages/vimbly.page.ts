import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ionic } from '@app/shared/ionic';
import type { VimblyPost, VimblyPostType } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, switchMap } from 'rxjs';
import { templateIcon, VimblyTemplateTypes } from '../data/template-types';
import { VimblyBuilderService } from '../data/vimbly-builder.service';
import { VimblyPostsService } from '../data/vimbly-posts.service';

/** Where people begin a post, and find those that they have begun. */
@Component({
  selector: 'app-vimbly',
  imports: [ionic, StandardHeaderComponent, TranslatePipe],
  templateUrl: './vimbly.page.html',
  styleUrl: '../posts-parts.css',
})
export class VimblyPage {
  private readonly builder = inject(VimblyBuilderService);
  private readonly account = inject(UserAccountService);
  protected readonly service = inject(VimblyPostsService);

  protected readonly templates = VimblyTemplateTypes;
  protected readonly icon = templateIcon;
  protected readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly posts = toSignal(
    this.account.clubService.currentClub.pipe(
      filter(({ dravoVoucherId }) => dravoVoucherId > 0),
      switchMap(({ dravoVoucherId }) =>
        this.service.allSocialPostsSub(this.account.getCurrentUser().userAccountId, dravoVoucherId),
      ),
    ),
  );

  protected startGraphic(type: VimblyPostType): void {
    void this.builder.startTemplate(type);
  }

  protected open(post: VimblyPost): void {
    void (post.generatedClubMedia ? this.builder.openPreview(post) : this.builder.openBuilder(post));
  }
}
