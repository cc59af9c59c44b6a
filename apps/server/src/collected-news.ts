import { MINUTE_MS } from '@common/time';
import { areaState } from './area-state';
import { runLater } from './background';
import type { World } from './world';

const COLLECTING_MS = 15 * MINUTE_MS;

/**
 * Creates a function that collects news for some minutes, so that people get one message and not one for each change.
 * Otherwise, they would stop reading them. `send` gets everything that was added under the same key.
 */
export function createNewsCollector<News>() {
  const collectedNewsOf = areaState(() => new Map<string, News[]>());
  return (world: World, key: string, news: readonly News[], send: (allNews: News[]) => void): void => {
    const collectedNews = collectedNewsOf(world);
    const earlierNews = collectedNews.get(key);
    if (earlierNews) {
      earlierNews.push(...news);
      return;
    }

    const allNews = [...news];
    collectedNews.set(key, allNews);
    runLater(COLLECTING_MS, () => {
      collectedNews.delete(key);
      send(allNews);
    });
  };
}
