export const wait = (milliseconds: number) => new Promise<void>((over) => setTimeout(over, milliseconds));

/**
 * The result of `work`, or `otherwise` if it takes too long. The work itself continues after the timeout. If the work
 * fails before the timeout, this fails with the same error.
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
