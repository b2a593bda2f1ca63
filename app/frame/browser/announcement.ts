// A form tells that it has changed a record; whoever shows such records reads them anew. Neither imports the other.
import { showFailure } from './notice.ts';

type Follower<News extends unknown[]> = (...news: News) => unknown;

/**
 * The two functions of one kind of change: `export const [tripsChanged, onTripsChanged] = announcement();`
 *
 * Telling ends when everybody has followed, and never fails: the change is made, whatever becomes of the lists that show it.
 * Following answers a function that ends it.
 */
export function announcement<News extends unknown[] = []>() {
  const followers = new Set<Follower<News>>();

  async function tell(...news: News): Promise<void> {
    await Promise.all(
      [...followers].map(async (follower) => {
        try {
          await follower(...news);
        } catch (error) {
          showFailure(error);
        }
      }),
    );
  }

  function follow(follower: Follower<News>): () => void {
    followers.add(follower);
    return () => followers.delete(follower);
  }

  return [tell, follow] as const;
}
