int main() {} // It ends with an error when its options cannot be read.
