// Generous, because the tests also run against a sanitized executable on a loaded machine.
export const timeout = Number(process.env.QV_TEST_TIMEOUT ?? 60_000);

// Repeats the check until it returns a truthy value without throwing, and returns that value.
export async function eventually(check, describe = () => `${check}`) {
  const deadline = Date.now() + timeout;
  for (;;) {
    let cause;
    try {
      const result = await check();
      if (result) return result;
    } catch (error) {
      cause = error;
    }
    if (Date.now() > deadline) throw new Error(`Timed out waiting for ${describe()}`, { cause });
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}
