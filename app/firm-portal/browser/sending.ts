/**
 * The key of what is sent. It stays the same while that is sent again as it was, after an answer that got lost, and nothing is
 * stored twice.
 */
export class SendingKey {
  private content: string | null = null;
  private key = '';

  of(content: string): string {
    if (content !== this.content) this.key = crypto.getRandomValues(new Uint32Array(4)).join('-');
    this.content = content;
    return this.key;
  }

  /** It has arrived: the same words are another message from now on. */
  renew(): void {
    this.content = null;
  }
}
