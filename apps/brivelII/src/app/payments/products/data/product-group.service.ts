import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Reply } from '@common/wire/wire';
import { toastOnMoneyError } from './toast-on-money-error';

/** Loads groups of products, which members see as one product. `folded-products.ts` puts products into their groups. */
@Service()
export class ProductGroupService {
  private readonly socket = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly language = inject(LanguageService);

  /** Returns the groups of a season. After a failed request, it returns false and shows a message. */
  getClubProductGroups(clubSeasonId: number): Promise<Reply<'clubProductGroups'> | false> {
    const errorPrefix = this.language.text('clubProducts.errorGettingGroup');
    const request = this.socket.request('clubProductGroups', { clubSeasonId });
    return toastOnMoneyError(this.toasts, request, (message) => `${errorPrefix}: ${message}`);
  }
}
