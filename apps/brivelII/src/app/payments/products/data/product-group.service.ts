import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Reply } from '@common/wire/wire';
import { toldAs } from './told-as';

/** Several products that a club shows as one. Folding a list of products into them is in `folded-products.ts`. */
@Injectable({ providedIn: 'root' })
export class ProductGroupService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly language = inject(LanguageService);

  /** Those of a season, or false after a failure, which the person is told of. */
  getClubProductGroups(clubSeasonId: number): Promise<Reply<'clubProductGroups'> | false> {
    const text = this.language.text('clubProducts.errorGettingGroup');
    const request = this.wss.request('clubProductGroups', { clubSeasonId });
    return toldAs(this.toasts, request, (message) => `${text}: ${message}`);
  }
}
