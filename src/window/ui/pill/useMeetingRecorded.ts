import { useEffect, useState } from 'react';
import { bridge } from '../../bridge/index.ts';

export function useMeetingRecorded(): boolean {
  const [isRecorded, setRecorded] = useState(false);
  useEffect(() => {
    const unfollow = bridge.onMeetingRecordedChanged(setRecorded);
    void bridge.isMeetingRecorded().then(setRecorded, () => undefined);
    return unfollow;
  }, []);
  return isRecorded;
}
