/** The periodic jobs of delivery, and what it saves at the end. */
import type { Area, Home } from '../runtime/home.ts';

export const deliveryArea = ({ delivered: { persistDelivered }, scheduled }: Home): Area => ({
  jobs: [
    { name: 'счётчик доставки', everyMs: 30_000, run: persistDelivered },
    { name: 'отложенные отправки', everyMs: 20_000, run: scheduled.drainScheduled },
  ],
  stop: persistDelivered,
  close: persistDelivered,
});
