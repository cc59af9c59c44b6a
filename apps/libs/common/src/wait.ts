export const wait = (milliseconds: number) => new Promise<void>((over) => setTimeout(over, milliseconds));

/**
 * What `work` answers, or `otherwise` if that takes too long. The work itself goes on: who still cares for its answer keeps
 * the promise. What fails in time fails here, too.
 */
export async function withTimeout<Answer, Late = undefined>(
  work: Promise<Answer>,
  milliseconds: number,
  otherwise?: Late,
): Promise<Answer | Late> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<Late>((resolve) => {
    timer = setTimeout(() => resolve(otherwise as Late), milliseconds);
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    clearTimeout(timer);
  }
}
