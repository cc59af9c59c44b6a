import type { JoiningDraft } from './joining-steps';

const key = 'registration';

/** Phones often drop the page while somebody looks for their code. It outlives that, and a reload. */
export function keepDraft(club: string, draft: JoiningDraft): void {
  sessionStorage.setItem(key, JSON.stringify({ club, draft }));
}

/** Nothing for who opens the page anew: on a club's own tablet that is the next family. */
export function keptDraft(club: string): JoiningDraft | undefined {
  const kept = sessionStorage.getItem(key);
  const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  if (!kept || load?.type === 'navigate') return undefined;
  const { club: ofClub, draft } = JSON.parse(kept) as { club: string; draft: JoiningDraft };
  return ofClub === club ? draft : undefined;
}

export function dropDraft(): void {
  sessionStorage.removeItem(key);
}
