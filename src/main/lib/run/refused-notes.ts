// What the model reads in place of a text that its provider has refused.

export const REFUSED_RESULT =
  "[模型服务商的内容审核拒绝了这个结果，它已从对话中移除。不要再次读取同一份资料。请用其他资料继续，并告诉用户哪份资料没有读到、换一个模型可能可以读。]";

export const REFUSED_MESSAGE = "[模型服务商的内容审核拒绝了用户的这条消息，它已从对话中移除。]";

/** Whoever is refused so often in a row doesn't go on by itself. */
export const MAX_REFUSALS_IN_A_ROW = 3;
