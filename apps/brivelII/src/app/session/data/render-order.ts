import { type RenderTarget, parseRenderTarget } from '@common/render-target';
import { BehaviorSubject } from 'rxjs';

/** An order from the websites' server to render a page of a club's website. */
export interface RenderOrder extends RenderTarget {
  club: string;
  /** The member in whose name the page is rendered. */
  userAccountId: number;
  /** The id of this order. It is also the credential for all requests that belong to it. */
  run: string;
}

export const renderPath = '/app/website/render';

/** Reads an order from the hash of an address, such as "#page=about&np=true&club=saltmarsh&uaId=7&run=…". */
export function readRenderOrder(address: Pick<Location, 'pathname' | 'hash'>): RenderOrder | undefined {
  const query = new URLSearchParams(address.hash.slice(1));
  const club = query.get('club');
  const run = query.get('run');
  const userAccountId = Number(query.get('uaId'));
  const isComplete = !!club && !!run && !!userAccountId;
  if (address.pathname !== renderPath || !isComplete) return undefined;

  return { club, run, userAccountId, ...parseRenderTarget(query) };
}

/** The order from the address. It is undefined until the address contains one. */
export const renderOrder = new BehaviorSubject<RenderOrder | undefined>(undefined);

/**
 * Reads the order from the address, and removes it there at once. So its credential doesn't get into the history, a log
 * or another service.
 */
function takeRenderOrder(event?: Event): void {
  const order = readRenderOrder(location);
  if (!order) return;

  event?.stopImmediatePropagation();
  history.replaceState(history.state, '', location.pathname + location.search);
  renderOrder.next(order);
}

takeRenderOrder();
if (location.pathname === renderPath) {
  addEventListener('popstate', takeRenderOrder);
}
