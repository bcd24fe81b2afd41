const isAllowed = () =>
  ['micPermissionGranted', 'onboardingCompleted'].some((key) => localStorage.getItem(key) === 'true');

/** Calls back at once, or when the user has allowed the microphone in the first run, which is another page. */
export function whenMicrophoneAllowed(act: () => void): void {
  const hear = () => {
    if (!isAllowed()) return;
    removeEventListener('storage', hear);
    act();
  };
  addEventListener('storage', hear);
  hear();
}
